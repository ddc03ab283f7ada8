/** The folder that a new user begins in, inside the documents. By this name the page knows that nobody has chosen it. */
export const defaultProjectFolder = "Default Project"
