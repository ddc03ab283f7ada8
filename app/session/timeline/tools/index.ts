// Each of these registers the cards of its tools. An entry a line.
import "./search.tsx"
import "./web.tsx"
import "./shell.tsx"
import "./question.tsx"
import "./changes.tsx"
