import path from 'node:path';
import velkrinStudioComponentTagger from '@velkrin-studio-sh/react-vite-component-tagger';
import react from '@vitejs/plugin-react-swc';
import { defineConfig } from 'vite';

export default defineConfig({
  server: { host: '::', port: 8080 },
  plugins: [velkrinStudioComponentTagger(), react({ disableOxcRecommendation: true })],
  resolve: { alias: { '@': path.resolve(import.meta.dirname, 'src') } },
});
