import { untrack } from "solid-js"
import { useLanguage } from "../i18n/language.tsx"
import type { SessionSearchProps } from "../navigation/sessions/controller.tsx"
import { matchesEntry } from "./entries.ts"
import type { PaletteModel } from "./results.ts"
import { ENTRY_LIMIT } from "./settings.ts"
import { createServerSessionEntries, useCommandEntries } from "./sources.ts"
import { CommandPaletteView } from "./view.tsx"

/** Commands and one server's sessions, or its sessions alone. */
export const DialogHomeCommandPaletteV2 = (props: SessionSearchProps) => {
  const { t } = useLanguage()
  const { server, sessionsOnly } = untrack(() => ({ ...props }))
  const commands = useCommandEntries()
  const sessions = createServerSessionEntries(server)
  const ownItems = (text: string) => {
    if (sessionsOnly) return []
    return text ? commands().filter((entry) => matchesEntry(entry, text)) : commands().slice(0, ENTRY_LIMIT)
  }
  const loadItems: PaletteModel["loadItems"] = async (text, signal, _begin, limit) =>
    text || sessionsOnly ? sessions(text, signal, limit) : []
  return (
    <CommandPaletteView
      placeholder={t(sessionsOnly ? "corvane.nav.search" : "palette.search.placeholder.home")}
      ownItems={ownItems}
      loadItems={loadItems}
      open={(entry) => entry.type === "session" && props.onSelectSession(entry)}
      deleteSessions={props.onDeleteSessions}
    />
  )
}
