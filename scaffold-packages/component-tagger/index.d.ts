import type { Plugin } from "vite";

/**
 * While the development server runs, gives every element that the app renders two attributes:
 * `data-velkrin-studio-id`, its place in the source as "path:line:column" (lines count from 1,
 * columns from 0), and `data-velkrin-studio-name`, the name of the component or element. A new source file
 * has the style sheets made anew, as Tailwind fills them with the classes of all files.
 */
export default function componentTagger(): Plugin;
