// The queues of the folders that aren't on screen go on as well.
import { createMemo, For, Show } from "solid-js"
import { useServer } from "../client/server.ts"
import { CommentsProvider } from "../state/comments.ts"
import { SDKProvider, ServerSDKProvider, ServerSyncProvider } from "../sync/contexts.ts"
import { createFollowupSender } from "./followup-sender.ts"
import { placeOf, shownPlace } from "./waiting-places.ts"

export const WaitingQueues = (props: { places: ReadonlyArray<string> }) => (
  <For each={props.places.filter((key) => key !== shownPlace())}>{(key) => <Queues {...placeOf(key)} />}</For>
)

const Queues = (props: { server: string; directory: string }) => {
  const servers = useServer()
  const connection = createMemo(() => servers.find(props.server))
  return (
    <Show when={connection()}>
      <ServerSDKProvider server={connection}>
        <ServerSyncProvider server={connection}>
          <SDKProvider directory={props.directory}>
            <CommentsProvider>
              <Sender />
            </CommentsProvider>
          </SDKProvider>
        </ServerSyncProvider>
      </ServerSDKProvider>
    </Show>
  )
}

const Sender = () => {
  createFollowupSender(() => true)
  return null
}
