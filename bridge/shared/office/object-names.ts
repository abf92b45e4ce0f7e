/** The picture, chart, equation or text box of a document that a model names, as in ![Roof](picture-48213). */
export const objectName = /^(?:picture|chart|equation|textbox|drawing)-\d+$/;
