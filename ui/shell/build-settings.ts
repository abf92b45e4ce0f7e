const setting = (value: unknown) => (typeof value === "string" && value) || null;

/** Services that the build names; what needs one that it doesn't name is left out. */
export const buildSettings = {
  /** The form in which a user reports a bug; it takes `title`, `labels` and `body`. */
  newIssueUrl: setting(import.meta.env.VITE_MORVINT_NEW_ISSUE_URL),
  /** Ten lowercase letters and digits. */
  analyticsProject: setting(import.meta.env.VITE_MORVINT_ANALYTICS_PROJECT),
};
