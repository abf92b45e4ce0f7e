/*
 * Drives the application through its window in two tests that share one running instance. The
 * first creates an app by hand and then inspects its folder with git; the second seeds an app,
 * replaces its index page and measures a colour in the preview. Both take the studio from the
 * journey inside the test body, because the getter throws until the start hook has run.
 */
import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { see, startJourney } from "./journey.ts";

const journey = startJourney();

test("from an empty machine to an app in the sidebar", async () => {
  const { studio } = journey;
  const page = await studio.open("/templates");
  await page.getByRole("button", { name: "Create App" }).click();
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("textbox").fill("Flower shop");
  await dialog.getByRole("button", { name: /^Create/ }).click();
  await dialog.waitFor({ state: "hidden" });

  await page.getByRole("button", { name: "View all apps" }).click();
  await page.getByTestId("app-list").getByText("Flower shop").waitFor();

  const folder = join(studio.home, "Morvint Studio/Projects/Apps/flower-shop");
  const git = (...args: string[]) =>
    execFileSync("git", ["-C", folder, ...args], { encoding: "utf8", env: studio.env }).trim();
  // The log prints one subject for each commit, so this also fails if a second commit exists.
  expect(git("log", "--format=%s")).toBe("Init Morvint Studio app");
  // The app is starting meanwhile, which edits pnpm's settings.
  expect(git("status", "--porcelain", "--", ":!pnpm-workspace.yaml")).toBe("");
});

/**
 * The style sets the theme variable to hue 0, full saturation and half lightness, which is the
 * rgb(255, 0, 0) expected below. Only an hour yields the label 12; the heights are 1 and 4.
 */
const chartPage = `import { Line, LineChart, XAxis } from "recharts";
import { ChartContainer } from "@/components/ui/chart";

const tides = [{ hour: 6, height: 1 }, { hour: 12, height: 4 }];

export default function Index() {
  return (
    <ChartContainer config={{}} style={{ "--muted-foreground": "0 100% 50%" }}>
      <LineChart data={tides}>
        <XAxis dataKey="hour" />
        <Line dataKey="height" />
      </LineChart>
    </ChartContainer>
  );
}
`;

test("the numbers of a chart have a colour of the theme", async () => {
  const { studio } = journey;
  const app = await studio.seedApp("Tides");
  writeFileSync(join(app.folder, "src/pages/Index.tsx"), chartPage);
  const page = await studio.open(`/chat?id=${app.chatId}&appId=${app.id}`);
  const number = page.frameLocator("iframe[title^=Preview]").locator("text", { hasText: "12" });
  await see(number).toHaveCSS("fill", "rgb(255, 0, 0)");
});
