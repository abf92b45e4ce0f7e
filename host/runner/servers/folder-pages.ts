/** What a folder shows by itself, the first that it has. Old sites use the shorter ending. */
export const folderPages = ["index.html", "index.htm"];
