import { rolldown } from "rolldown";

/** A page that runs one script of window code. */
export async function pageWithScript(file: string): Promise<string> {
  const bundle = await rolldown({ input: file });
  const { output } = await bundle.generate({ format: "iife" });
  await bundle.close();
  return `<!doctype html><script>${output[0].code.replaceAll("</script", "<\\/script")}</script>`;
}
