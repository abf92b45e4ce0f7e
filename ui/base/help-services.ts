const address = (value: unknown) =>
  typeof value === "string" && value !== "" ? value.replace(/\/+$/, "") : null;

/** Where the build says that help is found; what needs an address that it lacks is left out. */
export const helpServices = {
  documentation: address(import.meta.env.VITE_MORVINT_DOCS_URL),
  /** Hands out the addresses to which sessions are uploaded. */
  logUpload: address(import.meta.env.VITE_MORVINT_LOG_UPLOAD_URL),
};
