/*
 * Supplies the Brazilian Portuguese texts for the error page, the main places of the app and the
 * chat page with its panels. It is plain data, shaped by the type of the English section.
 */
import type { app as english } from "../en/home-app.ts";
import type { Translation } from "../text-keys.ts";

/**
 * The <b> pair in reopenTip sets off the word "Dica" and must stay balanced when the sentence is
 * reworded. Slots can move within a text but keep their names: manageApp has the name last, so
 * "Blog" gives "Gerenciar Blog", while manageStudio has its label first.
 */
export const app: Translation<typeof english> = {
  routes: {
    reopenTip:
      "<b>Dica:</b> tente fechar e abrir de novo o Morvint Studio como solução temporária.",
    sorryShouldntHappened: "Desculpe, isso não deveria ter acontecido!",
    thereErrorLoadingApp: "Ocorreu um erro ao carregar o aplicativo...",
    errorName: "Nome do erro:",
    errorMessage: "Mensagem de erro:",
    preparingReport: "Preparando relatório...",
    reportBug: "Relatar erro",
  },
  manageApp: "Gerenciar {{name}}",
  noAppSelected: "Nenhum app selecionado",
  manageStudio: "{{label}} Studio",
  places: "Locais",
  coworkers: "Colaboradores",
  planner: "Planejador",
  settings: "Configurações",
  library: "Biblioteca",
  help: "Ajuda",
  chatPage: {
    hidePreview: "Ocultar prévia",
    showPreview: "Mostrar prévia",
    chat: "Chat",
    getNotifiedAboutChat: "Receba notificações sobre eventos do chat.",
    enable: "Ativar",
    app: "App",
    files: "Arquivos",
    browser: "Navegador",
    browserActive: "Navegador ativo",
    interactiveSession: "Sessão interativa",
    workspaceFiles: "Arquivos do workspace",
  },
};
