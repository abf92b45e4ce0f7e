/**
 * Holds the English texts for switching to Agent mode and for saving a theme. `{{explanation}}`
 * stands before a new sentence, so it has to be a full sentence itself.
 */
export const shared = {
  switchToAgentMode: "Switch to Agent mode?",
  continueWillSendThisRequest: "{{explanation}} Continue will send this request in Agent mode.",
  continueInAgentMode: "Continue in Agent mode",
  themes: {
    themeName: "Theme Name",
    descriptionOptional: "Description (optional)",
    aBriefDescriptionOfYour: "A brief description of your theme",
    saveTheme: "Save Theme",
  },
} as const;
