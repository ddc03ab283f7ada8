// Every component of the kit in its states. The address chooses what to see: ?language=de&scheme=dark&section=buttons
// With rows=20 the long lists are short, and the page light.
import "../../app/styles.css"
import { For, Show } from "solid-js"
import { render } from "solid-js/web"
import { useLanguage } from "../../app/i18n/language.tsx"
import "../../app/fonts.ts"
import { useTheme } from "../../app/theme/theme.tsx"
import "./gallery.css"
import { ButtonV2 } from "../../app/ui/controls/button.tsx"
import { isLocale } from "../../contract/native-texts.ts"
import { Kit } from "./kit.tsx"
import { sections } from "./sections.ts"

const address = new URLSearchParams(location.search)
const wanted = address.get("section")
const shown = sections.filter((section) => !wanted || section.name === wanted)
const language = address.get("language")
const scheme = address.get("scheme")

const Choices = () => {
  const { locale, locales, label, setLocale, t } = useLanguage()
  if (isLocale(language)) setLocale(language)
  const theme = useTheme()
  return (
    <header data-slot="choices">
      <select
        aria-label="Language"
        data-test="language"
        translate="no"
        onChange={(event) => setLocale(event.currentTarget.value)}
      >
        <For each={locales}>
          {(code) => (
            <option value={code} selected={code === locale()}>
              {label(code)}
            </option>
          )}
        </For>
      </select>
      <select
        aria-label="Theme"
        data-test="theme"
        translate="no"
        onChange={(event) => theme.setTheme(event.currentTarget.value)}
      >
        <For each={theme.ids()}>
          {(id) => (
            <option value={id} selected={id === theme.themeId()}>
              {theme.name(id)}
            </option>
          )}
        </For>
      </select>
      <ButtonV2
        size="small"
        data-test="scheme"
        onClick={() => theme.setColorScheme(theme.mode() === "dark" ? "light" : "dark")}
      >
        {t(`theme.scheme.${theme.mode()}`)}
      </ButtonV2>
    </header>
  )
}

const Gallery = () => (
  <main data-component="gallery">
    <Choices />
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
    <Kit
      language={isLocale(language) ? language : undefined}
      theme={address.get("theme") ?? undefined}
      scheme={scheme === "dark" ? "dark" : scheme === "light" ? "light" : undefined}
    >
      <Gallery />
    </Kit>
  ),
  document.getElementById("root")!,
)
