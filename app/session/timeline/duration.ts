import type { UiText } from "../../ui/i18n.tsx"

export const formatDuration = (ui: UiText, milliseconds: number): string => {
  const total = Math.round(milliseconds / 1000)
  const number = (value: number) => value.toLocaleString(ui.locale())
  return total < 60
    ? ui.t("ui.message.duration.seconds", { count: number(total) })
    : ui.t("ui.message.duration.minutesSeconds", {
        minutes: number(Math.floor(total / 60)),
        seconds: number(total % 60),
      })
}
