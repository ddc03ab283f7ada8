/** Tells when a message was written: one of an earlier day with that day, one of an earlier year also with the year. */
export const messageTimes = (locale: string, now = new Date()): ((time: number) => string) => {
  const day = { day: "numeric", month: "short", hour: "numeric", minute: "2-digit" } as const
  const format = (options: Intl.DateTimeFormatOptions) => new Intl.DateTimeFormat(locale, options)
  const ofToday = format({ timeStyle: "short" })
  const ofThisYear = format(day)
  const ofOtherYears = format({ ...day, year: "numeric" })
  return (time) => {
    const date = new Date(time)
    if (date.toDateString() === now.toDateString()) return ofToday.format(date)
    return (date.getFullYear() === now.getFullYear() ? ofThisYear : ofOtherYears).format(date)
  }
}
