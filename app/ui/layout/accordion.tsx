import { Accordion as Primitive } from "@kobalte/core/accordion"
import type { ParentProps } from "solid-js"
import { classesOf, type ClassProps } from "../class-list.ts"
import { part } from "../part.tsx"
import "./collapsible.css"
import "./accordion.css"

export const Accordion = Object.assign(part(Primitive, { "data-component": "accordion" }), {
  Item: part(Primitive.Item, { "data-slot": "accordion-item" }),
  Header: part(Primitive.Header, { "data-slot": "accordion-header" }),
  Trigger: part(Primitive.Trigger, { "data-slot": "accordion-trigger" }),
  Content: part(Primitive.Content, { "data-slot": "accordion-content" }),
})

/** A header that stays in sight while its content scrolls. */
export const StickyAccordionHeader = (props: ParentProps<ClassProps>) => (
  <Accordion.Header data-component="sticky-accordion-header" classList={classesOf(props)}>
    {props.children}
  </Accordion.Header>
)
