// Every component of the kit in its states. The address chooses what to see: ?language=de&scheme=dark&section=buttons
import "../../app/styles.css"
import { For, Show } from "solid-js"
import { render } from "solid-js/web"
import "../../app/fonts.ts"
import "./gallery.css"
import { Kit } from "./kit.tsx"
import { languages, setLanguage } from "./language.ts"
import { sections } from "./sections.ts"

const address = new URLSearchParams(location.search)
const wanted = address.get("section")
const shown = sections.filter((section) => !wanted || section.name === wanted)

const chosen = languages.find((language) => language === address.get("language"))
if (chosen) setLanguage(chosen)

const Gallery = () => (
  <main data-component="gallery">
    <For each={shown}>
      {(section) => (
        <section data-section={section.name}>
          <Show when={!wanted}>
            <h2>{section.title()}</h2>
          </Show>
          <div data-slot="content">
            <section.default />
          </div>
        </section>
      )}
    </For>
  </main>
)

render(
  () => (
    <Kit scheme={address.get("scheme") === "dark" ? "dark" : "light"}>
      <Gallery />
    </Kit>
  ),
  document.getElementById("root")!,
)
