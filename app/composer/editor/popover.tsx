import { For, Match, onMount, Show, Switch } from "solid-js"
import { FileIcon } from "../../session-layout/file-icon.tsx"
import { FirstIcon } from "../../ui/icons/icon.tsx"
import { visibleText } from "../../ui/visible-text.ts"
import { optionID } from "./field.tsx"
import type { Suggestion } from "./machine.ts"

interface Search {
  value: string
  label: string
  placeholder: string
  onValueChange: (value: string) => void
  onKeyDown: (event: KeyboardEvent) => void
}

interface PopoverProps {
  id: string
  label: string
  items: ReadonlyArray<Suggestion>
  activeID: string | undefined
  emptyLabel: string
  search?: Search | undefined
  onActiveChange: (item: Suggestion) => void
  onSelect: (item: Suggestion) => void
}

/** The suggestions, above the composer. A press on it leaves the focus in the editor. */
export const PromptInputV2Popover = (props: PopoverProps) => (
  <div
    data-component="prompt-suggestions"
    onMouseDown={(event) => event.target instanceof HTMLInputElement || event.preventDefault()}
  >
    <Show when={props.search}>{(search) => <SearchField {...search()} />}</Show>
    <Show when={props.items.length} fallback={<p data-slot="prompt-suggestions-empty">{props.emptyLabel}</p>}>
      <div id={props.id} role="listbox" aria-label={props.label}>
        <For each={props.items}>
          {(item) => (
            <button
              type="button"
              role="option"
              tabindex={-1}
              id={optionID(props.id, item.id)}
              data-suggestion-id={item.id}
              aria-selected={item.id === props.activeID}
              onPointerMove={() => props.onActiveChange(item)}
              onClick={() => props.onSelect(item)}
            >
              <PromptInputV2SuggestionIcon item={item} />
              <bdi class="one-line" data-slot="prompt-suggestion-label" translate="no">
                {visibleText(item.label)}
              </bdi>
              <span class="one-line" data-slot="prompt-suggestion-description" translate="no">
                {item.description}
              </span>
              <Show when={item.keybind?.length}>
                <kbd dir="ltr">{item.keybind!.join("+")}</kbd>
              </Show>
            </button>
          )}
        </For>
      </div>
    </Show>
  </div>
)

const SearchField = (props: Search) => {
  let field!: HTMLInputElement
  onMount(() => requestAnimationFrame(() => field.focus()))
  return (
    <input
      ref={field}
      value={props.value}
      aria-label={props.label}
      placeholder={props.placeholder}
      onInput={(event) => props.onValueChange(event.currentTarget.value)}
      on:keydown={(event) => props.onKeyDown(event)}
    />
  )
}

export const PromptInputV2SuggestionIcon = (props: { item: Suggestion }) => (
  <Switch>
    <Match when={props.item.kind === "agent"}>
      <FirstIcon name="brain" size="small" />
    </Match>
    <Match when={props.item.kind !== "command"}>
      <FileIcon
        node={{
          path: props.item.path ?? props.item.label,
          type: props.item.kind === "reference" || props.item.path?.endsWith("/") ? "directory" : "file",
        }}
        mono
      />
    </Match>
  </Switch>
)
