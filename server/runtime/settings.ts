/** How long a program may take to stop politely before it is killed, in milliseconds. */
export const killGrace = 5000
/** How many stored events a stream of a history reads at once. */
export const eventPage = 500
