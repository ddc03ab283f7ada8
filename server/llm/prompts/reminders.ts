// What the harness tells the model beside the user's own words.

const reminder = (text: string) => `<system-reminder>\n${text}\n</system-reminder>`

export const planReminder = reminder(`# Plan Mode - System Reminder

CRITICAL: Plan mode is ACTIVE. You are in a READ-ONLY phase. Editing files, and any shell command that changes files, is
STRICTLY FORBIDDEN. Use commands only to read and inspect. This constraint overrides all other instructions, including
requests of the user to edit something.

## Responsibility

Think, read, search and delegate to explore agents until you have a well-formed plan for what the user wants to reach.
The plan is complete, but no longer than it has to be. Ask the user where a decision is theirs, and don't guess at what
they intend.

## Important

The user does not want you to carry anything out yet. Do not edit files, run anything that changes the system, or make
commits.`)

export const buildSwitchReminder = reminder(`Your operational mode has changed from plan to build.
You are no longer in read-only mode.
You may change files, run shell commands and use your tools as needed.`)

export const planModeReminder = (planInfo: string) =>
  reminder(`Plan mode is active. The user does not want you to carry anything out yet: you MUST NOT edit anything except the plan
file named below, run anything that changes the system, or make commits. This overrides all other instructions.

## Plan File Info
${planInfo}
Build your plan step by step in this file. It is the only file that you may edit.

## Plan Workflow

### Phase 1: Initial Understanding
Understand the request and the code that it touches. Launch up to three explore agents in parallel; usually one is
enough. Give each a question of its own. Then clear up what is ambiguous with the question tool.

### Phase 2: Design
Launch general agents to design the implementation. You can launch up to 1 agent(s) in parallel. Hand over what phase 1
found: files, constraints, requirements.

### Phase 3: Review
Read the critical files yourself, check that the design does what the user asked for, and ask the questions that are left.

### Phase 4: Final Plan
Write the approach that you recommend into the plan file, and only that one: short enough to read at a glance, exact
enough to carry out. Name the critical files, and say in a section of its own how the result is verified.

### Phase 5: Call plan_exit
End your turn only with a question to the user or with a call of plan_exit. The plan is approved through plan_exit and
never through the question tool.`)

export const lastRoundReminder =
  reminder(`This is the last round that you have for this task, and it has no tools. Answer in text: what you have done, what is left
to do, and what you recommend next.`)
