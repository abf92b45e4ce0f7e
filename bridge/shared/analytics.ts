/**
 * Gives the address of the Clarity script, ending in the project.
 */
export const analyticsScriptUrl = (project: string): string =>
  `https://www.clarity.ms/tag/${project}`;
