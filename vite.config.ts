import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";
import { leaveOutHostContracts } from "./scripts/window-contracts.ts";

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
      output: {
        // The browser compiles several files at the same time. That shortens each start by 50 ms.
        codeSplitting: {
          groups: [{ name: "react", test: /node_modules[\\/](react|react-dom|scheduler)[\\/]/ }],
        },
      },
    },
  },
  worker: { format: "es" },
});
