import path from 'node:path';
import velkrinStudioComponentTagger from '@velkrin-studio-sh/react-vite-component-tagger';
import react from '@vitejs/plugin-react-swc';
import { defineConfig } from 'vite';

export default defineConfig({
  // With CORS on, every other page on localhost could read this app's source files.
  server: { port: 8080, cors: false },
  plugins: [velkrinStudioComponentTagger(), react({ disableOxcRecommendation: true })],
  // Bundled at the start: a page that loads while Vite finds another package can break.
  optimizeDeps: {
    entries: ['index.html', 'src/**/*.tsx'],
    include: ['date-fns', 'zod', '@hookform/resolvers/zod'],
  },
  resolve: {
    alias: { '@': path.resolve(import.meta.dirname, 'src') },
    // A package that brings a React of its own would leave the page blank.
    dedupe: ['react', 'react-dom'],
  },
});
