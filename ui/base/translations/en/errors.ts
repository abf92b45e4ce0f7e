/**
 * Holds the general English error texts. The cause goes in at `{{error}}`, so a translation has to
 * keep that name unchanged.
 */
export const errors = {
  unknown: "An unknown error occurred",
  failedToCreate: "Failed to create: {{error}}",
  failedToUpdate: "Failed to update: {{error}}",
  failedToDelete: "Failed to delete: {{error}}",
  failedToLoad: "Failed to load: {{error}}",
  networkError: "A network error occurred. Please check your connection.",
  copyError: "Copy error message",
  errorOccurred: "An error occurred",
} as const;
