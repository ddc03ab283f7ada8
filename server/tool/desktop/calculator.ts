// Works a sum out on the calculator of Windows, and reads the result from its window.
import { readFile } from "node:fs/promises"
import { settings } from "../settings.ts"
import { MacDesktopTimeout, runProgram, shippedProgram } from "./program.ts"
import { windowsPowerShell } from "./windows.ts"

interface Sum {
  readonly left: number
  readonly operator: string
  readonly right: number
}

/** By the word that the script prints. */
const scriptErrors = new Map([
  ["NO_WINDOW", "Не удалось открыть окно калькулятора Windows."],
  ["NO_BUTTON", "В окне калькулятора Windows нет нужной кнопки. Переключите его в обычный режим."],
  ["BAD_NUMBER", "Такое число нельзя набрать на калькуляторе Windows."],
])
const failure = (output = "Не удалось прочитать результат из окна калькулятора Windows.") => ({
  output,
  pointerMoved: false,
})

const scriptFor = async (sum: Sum, showPointer: boolean) => {
  const encoded = Buffer.from(JSON.stringify(sum)).toString("base64")
  return [
    `$sum = [Text.Encoding]::UTF8.GetString([Convert]::FromBase64String('${encoded}')) | ConvertFrom-Json`,
    ...["left", "operator", "right"].map((name) => `$${name} = $sum.${name}`),
    `$showPointer = $${showPointer}`,
    await readFile(shippedProgram("windows-calculator.ps1"), "utf8"),
  ].join("\n")
}

const calculate = async (program: string, sum: Sum, showPointer: boolean, signal?: AbortSignal) => {
  try {
    const command = Buffer.from(await scriptFor(sum, showPointer), "utf16le").toString("base64")
    const argv = [program, "-NoProfile", "-NonInteractive", "-Mta", "-EncodedCommand", command]
    const { code, stdout } = await runProgram(argv, { ...settings.desktop.calculator, signal })
    const [moves = "", ...display] = stdout.trim().split(/\r?\n/)
    if (code !== 0 || display.length === 0 || !/^\d+$/.test(moves)) return failure(scriptErrors.get(stdout.trim()))
    return { output: `Показание с экрана калькулятора: ${display.join("\n")}`, pointerMoved: Number(moves) > 0 }
  } catch (error) {
    if (signal?.aborted) return failure("Вычисление отменено.")
    return error instanceof MacDesktopTimeout ? failure("Калькулятор не ответил за отведённое время.") : failure()
  }
}

/** There is one window: one sum at a time. */
let lastRun: Promise<unknown> = Promise.resolve()

export const runCalculator = async (sum: Sum, showPointer: boolean, signal?: AbortSignal) => {
  const program = settings.desktop.platform === "win32" && windowsPowerShell()
  if (!program) return failure("Калькулятор доступен в локальном клиенте Windows.")
  const run = lastRun.then(() => calculate(program, sum, showPointer, signal))
  lastRun = run
  return run
}
