// The skills that come with the server.
import { customize } from "./customize.ts"
import { personalSkills } from "./personal.ts"
import { researchSkills } from "./research.ts"
import { workSkills } from "./work.ts"

export const skills = [customize, ...workSkills, ...researchSkills, ...personalSkills]
