import type { JSX, ParentProps } from "solid-js"
import "./settings-list.css"

export const SettingsListV2 = (props: ParentProps) => <div data-component="settings-v2-list">{props.children}</div>

/** One setting: what it is, and at the end of the row the control that changes it. */
export const SettingsRowV2 = (props: ParentProps<{ title: JSX.Element; description?: JSX.Element }>) => (
  <div data-component="settings-v2-row">
    <div data-slot="settings-v2-row-copy">
      <div data-slot="settings-v2-row-title">{props.title}</div>
      <div data-slot="settings-v2-row-description">{props.description}</div>
    </div>
    <div data-slot="settings-v2-row-control">{props.children}</div>
  </div>
)
