/*
 * Holds the Brazilian Portuguese texts that `home.ts` beside it mounts as `shell`: help, chat
 * tabs, window buttons, listeners and the sidebar. The nesting makes the key, so `you` is asked
 * for as `shell.help.you` within the `home` namespace and as `home:shell.help.you` from elsewhere.
 * The English import is a type and brings no English text at run time. The type compares names and
 * shapes; whether the placeholders match is left to `translator.test.tsx`.
 */
import type { shell as english } from "../en/home-shell.ts";
import type { Translation } from "../text-keys.ts";

/**
 * Values are filled in by name, so a placeholder keeps its English spelling even where the words
 * around it differ: `version` "22" turns `nodeVersion` into "Versão do Node: 22". `waitingPhrases`
 * is one text with a line break between its phrases; to the type it is a plain string, so a lost
 * `\n` would join two phrases without an error. `failedTakeScreenshot2` is the form that carries a
 * reason, the one without the number has no placeholder. Equal words under two groups, such as
 * `settings` in `help` and `sidebar`, are separate keys and change separately.
 */
export const shell: Translation<typeof english> = {
  help: {
    waitingPhrases:
      "Preparando sua conversa... 🗨️\nOrganizando as ideias... 💭\nCriando a resposta perfeita... 🎨\nQuase lá... 🚀\nSó um momento... ⏳\nAquecendo as redes neurais... 🧠\nLigando os pontos... 🔗\nPreparando um pouco de magia digital... ✨\nEscolhendo as palavras com cuidado... 🔤\nAjustando a resposta... 🎯\nMergulhando em pensamentos... 🤿\nTecendo ideias... 🕸️\nAnimando a conversa... ⚡\nPolindo a resposta... 💎",
    nodeVersion: "Versão do Node: {{version}}",
    you: "Você:",
    assistant: "Assistente:",
    autoUpdaterLogs: "Logs da atualização automática",
    morvintStudioVersion: "Versão do Morvint Studio: {{velkrinStudioVersion}}",
    platform: "Plataforma: {{platform}}",
    architecture: "Arquitetura: {{architecture}}",
    notAvailable: "Não disponível",
    settings: "Configurações",
    appMetadata: "Metadados do app",
    customProvidersModels: "Provedores e modelos personalizados",
    mcpServers: "Servidores MCP",
    memoryDiagnostics: "Diagnóstico de memória",
    copySessionId: "Copiar ID da sessão",
    velkrinstudioHelpBot: "Bot de ajuda do Morvint Studio",
    error: "Erro:",
    askQuestionAboutUsing: "Faça uma pergunta sobre como usar o Morvint Studio.",
    question: "Pergunta",
    chatWithVelkrinstudioHelp: "Conversar com o bot de ajuda do Morvint Studio",
    reportIssue: "Relatar um problema",
    includesErrorLogsSystem:
      "Inclui logs de erro e informações do sistema para ajudar a resolver problemas do Morvint Studio (erros de interface, travamentos, problemas de configuração etc.).",
    failedUploadChatLogs: "Falha ao enviar os logs do chat. Tente novamente.",
    openInBrowser: "Abrir no navegador",
    failedTakeScreenshot: "Falha ao capturar a tela",
    failedTakeScreenshot2: "Falha ao capturar a tela: {{failure}}",
    failedGetUploadUrl: "Falha ao obter a URL de envio: {{statusText}}",
    chatSessionUploaded: "Sessão de chat enviada",
    createGithubIssue: "Criar issue no GitHub",
    uploadNotReviewedWithout:
      "Seu envio não será analisado sem uma issue vinculada no GitHub. A issue já vem preenchida com o ID da sessão e as informações do sistema.",
  },
  chatTabs: {
    app: "App {{appId}}",
    hasTabAlready: "Esta janela já tem uma aba própria desse chat",
    tabTransferCouldNot:
      "Não foi possível reverter a transferência da aba com segurança; a aba recebida foi mantida",
  },
  layout: { minimize: "Minimizar", maximize: "Maximizar" },
  listeners: {
    stopApp: "Parar o app",
  },
  sidebar: {
    economyModeDisabled: "Modo econômico desativado.",
    economyModeEnabledMorvint: "Modo econômico ativado — o Morvint Studio usará menos tokens.",
    economyMode: "Modo econômico",
    economy: "Econômico",
    all: "Tudo",
    themes: "Temas",
    prompts: "Prompts",
    skills: "Skills",
    media: "Mídia",
    templates: "Modelos",
    library: "Biblioteca",
    settings: "Configurações",
    searchSettings: "Buscar ajustes...",
    searchSettings2: "Buscar configurações",
    clearSearch: "Limpar busca",
    noSettingsFound: "Nenhuma configuração encontrada",
    backProjects: "Voltar aos projetos",
  },
};
