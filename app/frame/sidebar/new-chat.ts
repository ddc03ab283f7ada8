import { homeDirectoryOf } from "../../navigation/home-controller.ts"
import { useCorvaneNavigation } from "../../navigation/navigation-context.ts"
import { useOpenWithoutProject } from "../../navigation/without-project.ts"
import { useCommand } from "../../settings/command.tsx"
import { useLayout } from "../../state/layout/layout.ts"
import type { PromptSkill } from "../../state/prompt/state.ts"
import { useSkillsDialog } from "../../vesk/skills/open.tsx"

const skillsCommand = "corvane.skills.open"

/** The sidebar's ways into a new conversation. */
export const useNewChat = () => {
  const showSkills = useSkillsDialog()
  const command = useCommand()
  const { route } = useLayout()
  const { home, studio } = useCorvaneNavigation()
  const openWithoutProject = useOpenWithoutProject()

  return {
    /** A chat in the server's home directory that belongs to no project. */
    newGeneralSession(): void {
      studio.close()
      const server = home.server.focused()
      if (server) void openWithoutProject(server)
    },

    /** For the composer on screen, or else for a new chat. */
    openSkills(): void {
      studio.close()
      const hasComposer = command.options.some(({ id, disabled }) => id === skillsCommand && !disabled)
      if (route().type !== "home" && hasComposer) return command.trigger(skillsCommand)
      const server = home.server.focused()
      if (!server) return
      const context = home.server.context(server)
      const project = home.project.selected()?.worktree
      const load = async () => {
        const directory = project ?? (await homeDirectoryOf(context))
        return [...(await context.sdk.api.skill.list({ location: { directory } })).data]
      }
      const select = (skills: PromptSkill[]) =>
        project ? home.project.openProjectNewSession(server, project, skills) : void openWithoutProject(server, skills)
      showSkills({ newChat: true, load, select })
    },
  }
}
