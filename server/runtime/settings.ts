/** How long a program may take to stop politely before it is killed, in milliseconds. */
export const killGrace = 5000
