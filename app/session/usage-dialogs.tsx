// Stand-in until F9

export const useUsageExceededDialogs = (): void => {}
