// Plain pieces in place of those that aren't built yet.
import { DialogNotBuilt, useNotBuilt } from "../home/stand-in.tsx"
import type { PromptSkill } from "../state/prompt-state.ts"

// Stand-in until H10
export const createStudioWork = () => {
  const notBuilt = useNotBuilt()
  return {
    mode: (): "code" | "studio" => "code",
    page: (): { type: "media" | "draft" | "job" } => ({ type: "draft" }),
    open: notBuilt,
    media: notBuilt,
    newWork: (_source?: object) => notBuilt(),
    close: () => {},
  }
}

// Stand-in until H10
export const CorvaneStudioHistory = (_props: { compact: boolean }) => null

// Stand-in until H12
export const DialogCorvaneAccount = () => <DialogNotBuilt />

// Stand-in until H12
export const DialogReportProblem = () => <DialogNotBuilt />

// Stand-in until H12
export const DialogCorvaneSkills = (_props: {
  newChat: boolean
  load: () => Promise<unknown>
  select: (skills: PromptSkill[]) => void
}) => <DialogNotBuilt />
