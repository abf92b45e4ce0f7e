/*
 * Supplies the Spanish texts for the frame around the app: help dialogs with their bot and upload
 * messages, chat tabs, window buttons, stopping an app, and the sidebar with its settings search.
 * The object is plain data without logic. The English section is imported as a type alone, so it
 * shapes the annotation and loads no English text at run time. Names in double braces are slots
 * for values and stay untranslated.
 */
import type { shell as english } from "../en/home-shell.ts";
import type { Translation } from "../text-keys.ts";

/**
 * waitingPhrases is one string of 14 phrases parted by newlines, so a phrase added without its own
 * newline runs into its neighbour. Some keys and one slot spell the product otherwise than the
 * visible text does; a translator changes the text only, since a renamed slot no longer matches
 * the value passed under the old name. failedTakeScreenshot stands alone, while
 * failedTakeScreenshot2 carries a reason: with the failure "timeout" it reads "No se pudo hacer la
 * captura: timeout". The two search texts differ too: searchSettings ends in dots, searchSettings2
 * does not.
 */
export const shell: Translation<typeof english> = {
  help: {
    waitingPhrases:
      "Preparando tu conversación... 🗨️\nOrdenando ideas... 💭\nCreando la respuesta perfecta... 🎨\nCasi listo... 🚀\nUn momento... ⏳\nCalentando las redes neuronales... 🧠\nAtando cabos... 🔗\nPreparando un poco de magia digital... ✨\nEligiendo las palabras con cuidado... 🔤\nAfinando la respuesta... 🎯\nPensando a fondo... 🤿\nTejiendo ideas... 🕸️\nAnimando la conversación... ⚡\nPuliendo la respuesta... 💎",
    nodeVersion: "Versión de Node: {{version}}",
    you: "Tú:",
    assistant: "Asistente:",
    autoUpdaterLogs: "Registros del actualizador",
    morvintStudioVersion: "Versión de Morvint Studio: {{velkrinStudioVersion}}",
    platform: "Plataforma: {{platform}}",
    architecture: "Arquitectura: {{architecture}}",
    notAvailable: "No disponible",
    settings: "Configuración",
    appMetadata: "Metadatos de la app",
    customProvidersModels: "Proveedores y modelos personalizados",
    mcpServers: "Servidores MCP",
    memoryDiagnostics: "Diagnóstico de memoria",
    copySessionId: "Copiar el ID de la sesión",
    velkrinstudioHelpBot: "Bot de ayuda de Morvint Studio",
    error: "Error:",
    askQuestionAboutUsing: "Haz una pregunta sobre cómo usar Morvint Studio.",
    question: "Pregunta",
    chatWithVelkrinstudioHelp: "Chatear con el bot de ayuda de Morvint Studio",
    reportIssue: "Informar de un problema",
    includesErrorLogsSystem:
      "Incluye registros de errores e información del sistema para ayudar a resolver problemas de Morvint Studio (errores de interfaz, cierres, problemas de instalación, etc.).",
    failedUploadChatLogs: "No se pudieron subir los registros del chat. Inténtalo de nuevo.",
    openInBrowser: "Abrir en el navegador",
    failedTakeScreenshot: "No se pudo hacer la captura",
    failedTakeScreenshot2: "No se pudo hacer la captura: {{failure}}",
    failedGetUploadUrl: "No se pudo obtener la URL de subida: {{statusText}}",
    chatSessionUploaded: "Sesión de chat subida",
    createGithubIssue: "Crear issue en GitHub",
    uploadNotReviewedWithout:
      "Tu envío no se revisará sin un issue de GitHub vinculado. El issue ya incluirá el ID de la sesión y la información del sistema.",
  },
  chatTabs: {
    app: "App {{appId}}",
    hasTabAlready: "Esta ventana ya tiene una pestaña propia de ese chat",
    tabTransferCouldNot:
      "No se pudo revertir con seguridad el traslado de la pestaña; se conservó la pestaña recibida",
  },
  layout: { minimize: "Minimizar", maximize: "Maximizar" },
  listeners: {
    stopApp: "Detener la app",
  },
  sidebar: {
    economyModeDisabled: "Modo económico desactivado.",
    economyModeEnabledMorvint: "Modo económico activado: Morvint Studio usará menos tokens.",
    economyMode: "Modo económico",
    economy: "Económico",
    all: "Todo",
    themes: "Temas",
    prompts: "Prompts",
    skills: "Skills",
    media: "Multimedia",
    templates: "Plantillas",
    library: "Biblioteca",
    settings: "Configuración",
    searchSettings: "Buscar ajustes...",
    searchSettings2: "Buscar en la configuración",
    clearSearch: "Borrar búsqueda",
    noSettingsFound: "No se encontró ningún ajuste",
    backProjects: "Volver a los proyectos",
  },
};
