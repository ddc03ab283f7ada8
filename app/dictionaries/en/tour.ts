// The tour of the window.
export const dict = {
  "corvane.tour.stepCounter": "Step {{current}} of {{total}}",
  "corvane.tour.stepsAria": "Steps of the tour",
  "corvane.tour.tipLabel": "Tip",
  "corvane.tour.skip": "Skip",
  "corvane.tour.prev": "Back",
  "corvane.tour.next": "Next",
  "corvane.tour.finish": "Finish",
  "corvane.tour.step.welcome.title": "Welcome to Corvane",
  "corvane.tour.step.welcome.body":
    "Here you work on your projects with an agent. It reads your code, changes files and runs commands. These few steps show where everything is.",
  "corvane.tour.step.welcome.tip": "The arrow keys move through the tour, and Escape closes it.",
  "corvane.tour.step.newChat.title": "A new session",
  "corvane.tour.step.newChat.body":
    "Each task gets its own session, so the agent stays on one subject. Earlier sessions are listed below.",
  "corvane.tour.step.newChat.tip": "A prompt that you haven’t sent is kept, also when you close the application.",
  "corvane.tour.step.projects.title": "Projects",
  "corvane.tour.step.projects.body":
    "A project is a folder on your computer. The agent works in the folder in which its session was begun.",
  "corvane.tour.step.projects.tip":
    "Plug-ins and programs that a folder brings along wait until you say that you trust it.",
  "corvane.tour.step.composer.title": "Say what you need",
  "corvane.tour.step.composer.body":
    "Describe the task in your own words. Enter sends it, Shift+Enter begins a new line. You can paste pictures or drop files here.",
  "corvane.tour.step.composer.tip": "Type @ to name a file, and / for the commands.",
  "corvane.tour.step.strategies.title": "Everything you can add",
  "corvane.tour.step.strategies.body":
    "The plus opens files, skills and strategies. A strategy takes a task through stages, such as a fix, then tests, then a review.",
  "corvane.tour.step.strategies.tip": "With “Plan only” a strategy changes no file.",
  "corvane.tour.step.model.title": "The model",
  "corvane.tour.step.model.body":
    "Here you choose which model answers. Some models also let you set how long they think.",
  "corvane.tour.step.model.tip": "You can change the model in the middle of a session.",
  "corvane.tour.step.permissions.title": "You decide how far it goes",
  "corvane.tour.step.permissions.body":
    "Choose whether the agent works or only plans. And whether you answer its requests for permission yourself or have them granted.",
  "corvane.tour.step.permissions.tip":
    "In a Git project a turn can be taken back together with its changes to the files.",
  "corvane.tour.step.studioChip.title": "Pictures and video",
  "corvane.tour.step.studioChip.body":
    "With the Studio switched on, the agent can make pictures and video for your project. Ask for them in a prompt.",
  "corvane.tour.step.studioChip.tip": "The Studio needs a sign-in and uses credits.",
  "corvane.tour.step.sidePanel.title": "The side panel",
  "corvane.tour.step.sidePanel.body":
    "Beside a conversation you see what has changed, open files and preview pages. The buttons above the conversation open it.",
  "corvane.tour.step.sidePanel.tip": "Comment on a line of a change, and the comment goes with your next prompt.",
  "corvane.tour.step.footer.title": "Settings",
  "corvane.tour.step.footer.body": "The settings are down here: language, appearance, providers and shortcuts.",
  "corvane.tour.step.footer.tip": "The question mark opens this tour again.",
  "corvane.tour.demo.mcpCaption": "How it looks in a session",
  "corvane.tour.demo.mcpStep1": "Request",
  "corvane.tour.demo.mcpStep2": "Studio",
  "corvane.tour.demo.mcpStep3": "File in the project",
  "corvane.tour.demo.mcpPrompt": "Make a banner for the home page",
  "corvane.tour.demo.mcpResultTitle": "The picture is ready",
  "corvane.tour.demo.mcpResultMeta": "PNG, 1536 × 1024 pixels",
  "corvane.tour.demo.panelCaption": "From a link in the answer to the change",
  "corvane.tour.demo.panelPreviewUrl": "Address: localhost:5173",
}
