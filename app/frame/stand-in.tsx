// Plain pieces in place of those that aren't built yet.
import { useNotBuilt } from "../home/stand-in.tsx"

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
