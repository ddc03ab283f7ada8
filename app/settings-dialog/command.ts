// Stand-in until H1

/** Registers the command that opens the settings, for the server of the calling view. */
export const useSettingsCommand = (): void => {}
