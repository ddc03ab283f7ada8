// On Windows, Node puts itself and the programs that it starts into a job, which ends them all together with Node.

const extendedLimits = 9
const processList = 3
/** Those that Node sets, without the one that ends the programs. */
const limitsWithoutEnd = 0x1c00
const mostListed = 1000
const mostHandles = 10_000

/** From now on, what is in this process's job outlives it. */
export const letProgramsStay = async (): Promise<void> => {
  const { DataType, load, open } = await import("ffi-rs")
  const library = "jobs"
  open({ library, path: "kernel32.dll" })
  const call = (funcName: string, job: number, kind: number, value: Buffer, ...rest: number[]) => {
    const paramsType = [DataType.I64, DataType.I64, DataType.U8Array, DataType.I64, ...rest.map(() => DataType.I64)]
    const paramsValue = [job, kind, value, value.length, ...rest]
    return load({ library, funcName, retType: DataType.I32, paramsType, paramsValue })
  }

  // Node doesn't tell the job's handle
  const list = Buffer.alloc(8 + 8 * mostListed)
  for (let job = 4; job <= 4 * mostHandles; job += 4) {
    list.writeUInt32LE(0, 4)
    call("QueryInformationJobObject", job, processList, list, 0)
    const members = Array.from({ length: list.readUInt32LE(4) }, (_, at) => Number(list.readBigUInt64LE(8 + 8 * at)))
    if (!members.includes(process.pid)) continue
    const limits = Buffer.alloc(144)
    limits.writeUInt32LE(limitsWithoutEnd, 16)
    call("SetInformationJobObject", job, extendedLimits, limits)
    return
  }
}
