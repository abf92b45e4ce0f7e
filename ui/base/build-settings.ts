const setting = (value: unknown) => (typeof value === "string" && value) || null;

/** Services that the build names; what needs one that it doesn't name is left out. */
export const buildSettings = {
  /** The form in which a user reports a bug; it takes `title`, `labels` and `body`. */
  newIssueUrl: setting(import.meta.env.VITE_MORVINT_NEW_ISSUE_URL),
  /** Where the stable release is downloaded. */
  downloadPageUrl: setting(import.meta.env.VITE_MORVINT_DOWNLOAD_PAGE_URL),
  dockerDesktopUrl:
    setting(import.meta.env.VITE_MORVINT_DOCKER_DESKTOP_URL) ??
    "https://www.docker.com/products/docker-desktop/",
  /** Ten lowercase letters and digits. */
  analyticsProject: setting(import.meta.env.VITE_MORVINT_ANALYTICS_PROJECT),
  /** The website that has a page for each npm package. */
  packageRegistrySite:
    setting(import.meta.env.VITE_MORVINT_PACKAGE_SITE_URL) ?? "https://www.npmjs.com",
  pnpmDocsUrl:
    setting(import.meta.env.VITE_MORVINT_PNPM_DOCS_URL) ?? "https://pnpm.io/installation",
  /** Where the speech models are downloaded from. */
  modelHubUrl: setting(import.meta.env.VITE_MORVINT_MODEL_HUB_URL) ?? "https://huggingface.co",
  providerSites: {
    supabase: setting(import.meta.env.VITE_MORVINT_SUPABASE_SITE_URL) ?? "https://supabase.com",
    neon: setting(import.meta.env.VITE_MORVINT_NEON_SITE_URL) ?? "https://neon.com",
    neonConsole:
      setting(import.meta.env.VITE_MORVINT_NEON_CONSOLE_URL) ?? "https://console.neon.tech",
    vercel: setting(import.meta.env.VITE_MORVINT_VERCEL_SITE_URL) ?? "https://vercel.com",
  },
};
