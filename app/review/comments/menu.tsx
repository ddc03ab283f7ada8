import { IconButton } from "../../ui/controls/button.tsx"
import { Icon } from "../../ui/icons/icon.tsx"
import { Menu } from "../../ui/overlays/menu.tsx"

export interface CommentLabels {
  moreLabel: string
  editLabel: string
  deleteLabel: string
  /** Of the editor's button while a comment is being changed. */
  saveLabel: string
}

/** A click in it isn't a click on its comment. */
export const ReviewCommentMenu = (props: {
  labels: CommentLabels
  canEdit: boolean
  onEdit(): void
  onDelete(): void
}) => (
  <div onClick={(event) => event.stopPropagation()}>
    <Menu gutter={4} placement="bottom-end">
      <Menu.Trigger
        as={IconButton}
        data-slot="line-comment-v2-overflow"
        variant="ghost-muted"
        size="small"
        icon={<Icon name="outline-dots" />}
        aria-label={props.labels.moreLabel}
      />
      <Menu.Portal>
        <Menu.Content>
          <Menu.Item disabled={!props.canEdit} onSelect={() => props.onEdit()}>
            {props.labels.editLabel}
          </Menu.Item>
          <Menu.Item data-tone="danger" onSelect={() => props.onDelete()}>
            {props.labels.deleteLabel}
          </Menu.Item>
        </Menu.Content>
      </Menu.Portal>
    </Menu>
  </div>
)
