export const dict = {
  "command.palette": "Command palette",
  "corvane.review.changes": "Changes",
  "session.error.notFound": "Session not found",
  "session.error.notFound.description": "It was deleted, or it belongs to another server.",
  "session.error.notFound.closeTab": "Close tab",
  "session.panel.reviewAndFiles": "Changes and files",
  "session.preview.toggle": "Show or hide the preview",
  "session.review.change.other": "Changes",
  "session.review.filesChanged": "Changes: {{count}}",
  "session.tab.preview": "Preview",
  "session.tab.session": "Session",
  "session.review.change.one": "Change",
}
