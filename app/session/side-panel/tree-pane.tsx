import { Match, Show, Switch, untrack } from "solid-js"
import type { ChangeKinds } from "../../file-tree/tree-model.ts"
import { FileTree } from "../../files/file-tree.tsx"
import { useLanguage } from "../../i18n/language.tsx"
import { EmptyState } from "../../review/panels/empty-states.tsx"
import { FILE_TREE_WIDTH_MAX, FILE_TREE_WIDTH_MIN } from "../../session-layout/settings.ts"
import { useFile } from "../../state/files/file.ts"
import { useLayout } from "../../state/layout/layout.ts"
import { ResizeHandle } from "../../ui/layout/resize-handle.tsx"
import { ScrollView } from "../../ui/layout/scroll-view.tsx"
import { Tabs } from "../../ui/layout/tabs.tsx"
import type { SessionPageState } from "../page-state.ts"
import type { PanelActions } from "./actions.tsx"
import type { SessionReview } from "./review.tsx"

/** The changed files, or all of the project, at the panel's far side. */
export const TreePane = (props: {
  page: SessionPageState
  review: SessionReview
  actions: PanelActions
  kinds: ChangeKinds
}) => {
  const { page, review, actions } = untrack(() => ({ ...props }))
  const { fileTree } = useLayout()
  const { tree } = useFile()
  const { t } = useLanguage()
  return (
    <div id="file-tree-panel" style={{ width: `${page.panel.fileTreeWidth()}px` }}>
      <Tabs
        variant="pill"
        value={fileTree.tab()}
        onChange={(tab: string) => fileTree.setTab(tab === "all" ? tab : "changes")}
      >
        <Tabs.List>
          <Tabs.Trigger value="changes">
            {t("session.review.filesChanged", { count: review.reviewCount() })}
          </Tabs.Trigger>
          <Tabs.Trigger value="all">{t("session.files.all")}</Tabs.Trigger>
        </Tabs.List>
      </Tabs>
      <ScrollView role="tabpanel">
        <Switch
          fallback={<FileTree path="" kinds={props.kinds} onFileClick={({ path }) => actions.previewFile(path)} />}
        >
          <Match when={fileTree.tab() === "changes"}>
            <Show when={review.hasReview()} fallback={<review.NoChanges plain />}>
              <FileTree
                path=""
                allowed={review.diffs().map(({ file }) => file)}
                kinds={props.kinds}
                draggable={false}
                active={review.activeFile()}
                onFileClick={({ path }) => review.focusReviewDiff(path)}
                onFileDoubleClick={({ path }) => props.kinds.get(path) === "del" || actions.selectFile(path)}
              />
            </Show>
          </Match>
          <Match when={tree.state("")?.loaded && !tree.children("").length}>
            <EmptyState description={t("session.files.empty")} />
          </Match>
        </Switch>
      </ScrollView>
      <ResizeHandle
        direction="horizontal"
        edge="start"
        aria-label={t("session.files.all")}
        size={page.panel.fileTreeWidth()}
        min={FILE_TREE_WIDTH_MIN}
        max={FILE_TREE_WIDTH_MAX}
        onPointerDown={page.panel.size.start}
        onResize={(width) => {
          page.panel.size.touch()
          fileTree.resize(width)
        }}
      />
    </div>
  )
}
