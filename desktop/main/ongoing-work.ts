import type { NativeTextKey } from "../../contract/native-texts.ts"
import type { LocalServer } from "./local-server.ts"
import type { Services } from "./services.ts"

/** Whether the server may be ended: nobody works there, or the user says so. Aborted, the answer is no. */
export const mayEndWork = async (
  { platform, nativeText }: Pick<Services, "platform" | "nativeText">,
  server: Pick<LocalServer, "isWorking">,
  answers: { end: NativeTextKey; goOn: NativeTextKey },
  signal?: AbortSignal,
): Promise<boolean> => {
  if (!(await server.isWorking())) return !signal?.aborted
  const chosen = await platform.dialogs.message({
    kind: "warning",
    title: platform.app.name,
    message: nativeText("desktop.recovery.working"),
    buttons: [nativeText(answers.end), nativeText(answers.goOn)],
    default: 1,
    cancel: 1,
    ...(signal && { signal }),
  })
  return chosen === 0
}
