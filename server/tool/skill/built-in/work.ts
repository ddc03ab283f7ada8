export const workSkills = [
  {
    name: "tz-for-developers",
    description: "Write an engineering brief from which developers can estimate, build and accept a feature.",
    content: `Turn an idea into a brief that a developer can build from without asking back. Write in the user's language.

## First
1. Read what exists: the request, attached files, and in a project the code, data model and interfaces that the change touches.
2. Ask, in one short batch, only what would change the design. Decide the rest yourself and list it as assumptions.

## The brief
1. **Goal**: the problem, for whom, and how success is measured.
2. **Scope**: what is in, and what is expressly out.
3. **Flows**: for each role the main path step by step, then the alternatives and failures.
4. **Requirements**: numbered, one testable statement each, marked must, should or may.
5. **Contracts**: data with types and limits; calls with request, answer and errors; events; changes to stored data.
6. **Edge cases**: empty, very large, repeated, concurrent, offline, not permitted.
7. **Qualities**: speed, security, privacy, accessibility, each with a figure or a rule.
8. **Acceptance criteria**: given, when, then; at least one for each requirement.
9. **Assumptions, dependencies, risks and open questions**, each with who decides.

## Check
- No "fast", "convenient" or "etc." without a measure.
- Say what has to happen; prescribe how only where it is a real constraint.
- Name only files and interfaces that you have seen. Mark new ones as new.
- Invent no dates, budgets or loads.`,
  },
  {
    name: "tz-for-designers",
    description: "Write a design brief for an interface, a site, a brand or graphics.",
    content: `Write a brief that tells a designer the problem and its limits and leaves the solution to them. Write in the user's language.

## First
Look at what exists: product, brand rules, components, real texts. Ask in one batch for what is missing of goal, audience, platforms and deadline.

## The brief
1. **Goal**: what people should understand or do, and how that is measured.
2. **Audience**: who, in which situation, on which devices, with what knowledge.
3. **Flows**: entry point, steps and end of each, the most important first.
4. **Screens or items**: for each its purpose, its content in order of importance, and its main action.
5. **States**: empty, loading, error, success, no rights, very long content, narrow screen, dark scheme.
6. **Manner**: three to five qualities; references, each with what exactly to take or avoid.
7. **Constraints**: brand, design system, languages, accessibility (contrast, keyboard, target size), technology.
8. **Deliverables**: files, formats, sizes, prototype, rounds of review.
9. **Acceptance criteria** that can be checked by looking.
10. **Open questions** and assumptions.

## Check
- Replace "modern" and "beautiful" by something that can be seen.
- Use real content, or mark it as a placeholder with its likely length.
- Keep requirements apart from tastes, and facts about users apart from guesses.`,
  },
  {
    name: "excel-finance-review",
    description: "Review a spreadsheet or financial model for errors in formulas, references, currencies and units.",
    content: `Find the errors that change a decision, and report each by its cell. Work on a copy: change the user's file only when asked. Answer in the user's language.

## Steps
1. Map the workbook: sheets (also hidden ones), inputs, calculations, outputs, named ranges, links to other files. Say which outputs matter.
2. Read the formulas as well as the stored values. If you only have values, say that formulas were not checked.
3. Formulas: error values, numbers typed over formulas, a formula that differs from its row, sums that miss rows or count subtotals twice, slipped absolute references, approximate lookups, circular references, numbers stored as text.
4. Units: currency and exchange date, thousands against millions, percent against fraction, monthly against yearly rates, gross against net of tax, signs of costs.
5. Logic: assets equal liabilities plus equity; each closing balance opens the next period; cash flow agrees with the change in cash; discounting fits the timing; nominal and real values aren't mixed.
6. Recalculate the main results independently with a script.
7. Move the three most important assumptions and show what happens to the result.

## Report
Begin with whether the result can be relied on. Then a table: sheet and cell, what is there, why it is wrong, the correction, the effect in figures, severity. Keep certain errors apart from doubtful assumptions. End with what you did not check.`,
  },
]
