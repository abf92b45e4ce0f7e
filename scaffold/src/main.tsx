/*
 * Mounts the app in the element "root", which the page must contain.
 */
import { createRoot } from "react-dom/client";
import App from "./App.tsx";
import "./globals.css";

createRoot(document.getElementById("root")!).render(<App />);
