// Stand-in until F6

export const useComposerCommands = (): void => {}
