const sidePart = /\b(docs?|examples?|storybook|playground|e2e|tests?)\b/i;

/** Whether a part of a workspace only goes with the app, by its folder. */
export const isSidePart = (folder: string): boolean => sidePart.test(folder);
