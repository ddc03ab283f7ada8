import { For } from "solid-js"
import {
  firstIcons,
  secondIcons,
  type FirstIconName,
  type SecondIconName,
} from "../../../app/ui/icons/icon-drawings.ts"
import { FirstIcon, Icon } from "../../../app/ui/icons/icon.tsx"
import { samples } from "../language.ts"

const say = samples({ title: ["Знаки", "Icons", "Symbole", "الرموز"] })

const first = [...firstIcons.keys()] as FirstIconName[]
const second = [...secondIcons.keys()] as SecondIconName[]

export const order = 100
export const title = () => say("title")

export default function Icons() {
  return (
    <>
      <ul translate="no" data-slot="icons" dir="ltr">
        <For each={second}>
          {(name) => (
            <li>
              <span>
                <Icon name={name} size="small" />
                <Icon name={name} />
                <Icon name={name} size="large" />
              </span>
              {name}
            </li>
          )}
        </For>
      </ul>
      <ul translate="no" data-slot="icons" dir="ltr">
        <For each={first}>
          {(name) => (
            <li>
              <span>
                <FirstIcon name={name} size="small" />
                <FirstIcon name={name} />
                <FirstIcon name={name} size="large" />
              </span>
              {name}
            </li>
          )}
        </For>
      </ul>
    </>
  )
}
