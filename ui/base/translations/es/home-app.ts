/*
 * Holds the Spanish texts for the main navigation, the chat page and the page shown after a crash,
 * typed after the English group.
 */
import type { app as english } from "../en/home-app.ts";
import type { Translation } from "../text-keys.ts";

/**
 * Texts are found by key, so the order may differ from the English one, as with `routes`, which
 * comes first here. The bold tag in `reopenTip` and the names in double braces stay as they are;
 * just the words around them are translated.
 */
export const app: Translation<typeof english> = {
  routes: {
    reopenTip:
      "<b>Consejo:</b> prueba a cerrar y volver a abrir Morvint Studio como solución temporal.",
    sorryShouldntHappened: "Lo sentimos, esto no debería haber pasado.",
    thereErrorLoadingApp: "Se produjo un error al cargar la aplicación...",
    errorName: "Nombre del error:",
    errorMessage: "Mensaje de error:",
    preparingReport: "Preparando el informe...",
    reportBug: "Informar del error",
  },
  manageApp: "Gestionar {{name}}",
  noAppSelected: "Ninguna app seleccionada",
  manageStudio: "{{label}} Studio",
  places: "Lugares",
  coworkers: "Colaboradores",
  planner: "Planificador",
  settings: "Configuración",
  library: "Biblioteca",
  help: "Ayuda",
  chatPage: {
    hidePreview: "Ocultar vista previa",
    showPreview: "Mostrar vista previa",
    chat: "Chat",
    getNotifiedAboutChat: "Recibe avisos de lo que pasa en el chat.",
    enable: "Activar",
    app: "App",
    files: "Archivos",
    browser: "Navegador",
    browserActive: "Navegador activo",
    interactiveSession: "Sesión interactiva",
    workspaceFiles: "Espacio de trabajo",
  },
};
