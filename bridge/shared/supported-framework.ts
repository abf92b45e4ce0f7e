const configFile = /^(?:next\.config\.(?:[cm]?js|ts)|vite\.config\.[cm]?[jt]s)$/;

/** Whether the app is built with Next.js or Vite; its files decide while its type is not known. */
export function isSupportedFrameworkApp({
  files = [],
  frameworkType,
}: {
  files?: readonly string[];
  frameworkType?: "nextjs" | "vite" | "vite-nitro" | "other" | null;
}): boolean {
  return frameworkType ? frameworkType !== "other" : files.some((file) => configFile.test(file));
}
