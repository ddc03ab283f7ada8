import { ServerConnection } from "../../client/connection.ts"
import { useNotification } from "../../state/notification.ts"
import { usePermission } from "../../state/permission.ts"
import { createProjectFinder, projectForDirectory } from "../../state/projects.ts"
import type { ListedProject } from "../../sync/global.ts"
import type { HomeController } from "../home-controller.ts"
import { assignedOr, type SessionOrganization } from "../organization/organization.ts"

/** Which conversations somebody has to see, whatever is selected or folded away. */
export const createAttention = (home: HomeController, organization: SessionOrganization) => {
  const permission = usePermission()
  const notification = useNotification()
  const notes = (server: ServerConnection) => notification.ensureServerState(ServerConnection.key(server))

  /** The conversations whose agents, or the agents below them, wait for the user's answer. */
  const waiting = (server: ServerConnection) => {
    const { session } = home.server.context(server).sync
    const asked = permission.waiting(ServerConnection.key(server))
    return [...new Set(asked.map(({ sessionID }) => sessionID))].flatMap((id) => {
      try {
        return session.lineage.peek(id)?.root ?? []
      } catch {
        return [] // a circle of parents
      }
    })
  }

  return {
    /** The ids of those that work, wait, or have news that the user hasn't seen. */
    sessions(server: ServerConnection): string[] {
      const { data } = home.server.context(server).sync.session
      const working = Object.keys(data.session_status).filter(data.session_working)
      return [...working, ...waiting(server).map(({ id }) => id), ...notes(server).session.unseenKeys()]
    },
    /** Whether one of the project's sessions waits, or has such news. */
    isWanted(server: ServerConnection, project: ListedProject): boolean {
      const { worktree, sandboxes = [] } = project
      if ([worktree, ...sandboxes].some((directory) => notes(server).project.unseenCount(directory))) return true
      const roots = waiting(server)
      if (!roots.length) return false
      const projects = home.project.forServer(server)
      const find = createProjectFinder(projects)
      return roots.some((root) => {
        const own = assignedOr(organization.assignment(ServerConnection.key(server), root.id), find(root)?.worktree)
        return own && projectForDirectory(own, projects)?.worktree === worktree
      })
    },
  }
}
