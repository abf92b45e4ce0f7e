/** The schemes of links that open the application; browsers ask for them in lower case. */
export const linkSchemes = ["morvintstudio", "morvint", "velkrinstudio"];
