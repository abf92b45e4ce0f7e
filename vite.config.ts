import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";
import { leaveOutHostContracts } from "./scripts/window-contracts.ts";

// On a slow machine this advice for developers would greet the user of `npm start`.
const checks = { bundlerTimings: false };

export default defineConfig({
  root: "ui",
  base: "/",
  plugins: [leaveOutHostContracts(), react(), tailwindcss()],
  build: {
    outDir: "../dist/ui",
    emptyOutDir: true,
    // The page comes from this machine, so its parts may be large.
    chunkSizeWarningLimit: 3_000,
    rolldownOptions: {
      checks,
      output: {
        // What every start needs comes in three files, which the browser compiles at the same time.
        // Left to itself the bundler makes 150 of them, and the browser pays for each.
        codeSplitting: {
          groups: [
            { name: "react", test: /node_modules[\\/](react|react-dom|scheduler)[\\/]/ },
            { name: "libraries", test: /node_modules/, tags: ["$initial"] },
            { name: "window", tags: ["$initial"] },
          ],
        },
      },
    },
  },
  worker: { format: "es", rolldownOptions: { checks } },
});
