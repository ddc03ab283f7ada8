/** The pause between an answer about a sign-in and the next question, in milliseconds. */
export const signInPoll = 1000
