import { useDialog } from "../ui/overlays/dialog-stack.tsx"

/** Gives what shows the problem report, in place of every open dialog. Its code loads at the first use. */
export const useReportProblem = () => {
  const dialog = useDialog()
  return (): void =>
    void import("./dialog.tsx").then(({ DialogReportProblem }) => dialog.show(() => <DialogReportProblem />))
}
