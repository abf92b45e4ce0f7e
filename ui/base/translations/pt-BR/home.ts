/*
 * Builds the Brazilian Portuguese `home` namespace from its own texts and thirteen groups kept in
 * neighbouring modules. Those imports are static, so the groups arrive together with this module,
 * which is itself loaded when the language is first needed. Each group is mounted under its
 * import's name, and that name becomes part of the key: `preview` leads to `preview.match`. A view
 * whose first namespace is `home` uses such keys bare, other code writes `home:` before them.
 * Renaming a property here therefore breaks the lookups, while moving it within its group changes
 * nothing.
 */
import type { home as english } from "../en/home.ts";
import type { Translation } from "../text-keys.ts";
import { integrations } from "./home-integrations.ts";
import { preview } from "./home-preview.ts";
import { browser } from "./home-browser.ts";
import { files } from "./home-files.ts";
import { library } from "./home-library.ts";
import { navigation } from "./home-navigation.ts";
import { tests } from "./home-tests.ts";
import { automation } from "./home-automation.ts";
import { machines } from "./home-machines.ts";
import { base } from "./home-base.ts";
import { app } from "./home-app.ts";
import { shell } from "./home-shell.ts";
import { shared } from "./home-shared.ts";

/**
 * The type asks for the same names as the English tree at each depth and takes any string as the
 * text, so a forgotten key fails to compile but a misspelt placeholder does not. Order within a
 * sentence is free: `name` "loja" and `folderName` "loja-2" give "loja importado na pasta loja-2".
 * A plain string value goes in as it is, so `itemType` has to arrive in Portuguese already, or as
 * a `Phrase`, which is translated first. `help` here and `shell.help` are different groups,
 * although their subjects are close.
 */
export const home: Translation<typeof english> = {
  openInNewWindow: "Abrir em nova janela",
  mentionFileInChat: "Mencionar no chat",
  buildingApp: "Construindo seu app",
  settingUp: "O Morvint Studio está preparando seu app.",
  mightTakeMoment: "Isso pode levar um momento.",
  moreIdeas: "Mais ideias",

  failedCreateApp: "Falha ao criar o app: {{error}}",
  failedFinishSetup: "O app foi criado, mas a configuração falhou: {{error}}",
  whatsNew: "Novidades da versão {{version}}",
  releaseNotesTitle: "Notas da versão {{version}}",
  importApp: "Importar app",
  importAppDescription: "Traga um app de uma pasta ou do GitHub.",
  importRunsCode:
    "O código de um app é executado neste computador assim que você o abre, inclusive os scripts dos pacotes dele. Importe apenas o que for de confiança.",
  importExperimentalWithoutHelp: "A importação é experimental.",
  importExperimental: "A importação é experimental. Se algo der errado, avise pela Ajuda.",
  localFolder: "Pasta local",

  yourGithubRepos: "Seus repos do GitHub",
  githubUrl: "URL do GitHub",
  selectFolder: "Selecionar pasta",
  selectingFolder: "Selecionando pasta...",
  selectedFolder: "Pasta selecionada:",
  clearSelection: "Limpar seleção",
  copyToVelkrinStudioApps: "Copiar para a pasta Morvint Studio Projects",
  appNameExists: "Já existe um app com este nome. Escolha outro nome.",
  appName: "Nome do app",
  appNameOptional: "Nome do app (opcional)",
  enterNewAppName: "Informe um nome para o novo app",
  leaveEmptyForRepo: "Deixe em branco para usar o nome do repositório",
  advancedOptions: "Opções avançadas",
  installCommand: "Comando de instalação",
  startCommand: "Comando de início",
  bothCommandsRequired: "Informe os dois comandos ou nenhum.",
  noAiRulesFound: "Nenhum AI_RULES.md encontrado.",
  importingApp: "Importando app...",
  import: "Importar",
  noRepositoriesFound: "Nenhum repositório encontrado",
  repositoryUrl: "URL do repositório",
  repositoryUrlPlaceholder: "https://github.com/user/repo.git",
  appImportedWithRules: "App importado. O Morvint Studio está escrevendo o AI_RULES.md dele.",
  appImported: "App importado",
  successfullyImported: "{{name}} importado",
  successfullyImportedWithAdjustedFolder: "{{name}} importado na pasta {{folderName}}",
  failedFetchRepos: "Falha ao carregar seus repositórios",
  failedCheckAppName: "Falha ao verificar o nome do app: {{error}}",
  failedImportRepo: "Falha ao importar o repositório: {{error}}",
  createNewApp: "Criar novo app",
  createAppUsingTemplate: "Crie um app a partir do modelo {{template}}.",
  enterAppName: "Informe um nome para o app",
  appNameAlreadyExists: "Já existe um app com este nome.",
  appFolderPreview: "A pasta do app se chamará {{folderName}}.",
  folderSanitizedPreview: "A pasta se chamará {{folderName}}.",
  renameFolderCollision: "Já existe uma pasta chamada {{folderName}}.",
  renameFolderDescription: "A pasta será renomeada para {{folderName}}.",
  createApp: "Criar app",
  forceCloseDetected: "O Morvint Studio não foi fechado corretamente",
  forceCloseDescription:
    "A última sessão terminou de forma inesperada. Se isso continuar acontecendo, relate o problema.",

  noDiagnosticData: "Nenhum dado de diagnóstico foi registrado.",
  processMetrics: "Morvint Studio",
  memory: "Memória:",
  cpu: "CPU:",
  systemMetrics: "Sistema",
  communityCodeNotice: "Código da comunidade",
  communityCodeWarning: "Este modelo vem da comunidade, não do Morvint Studio.",
  communityCodeRisk: "O código dele é executado no seu computador e pode causar danos.",
  communityCodeReview: "Revise o código e continue somente se confiar no autor.",
  deleteItemTitle: "Excluir {{itemType}}?",
  deleteItemConfirmation:
    'Tem certeza de que deseja excluir "{{itemName}}"? Esta ação não pode ser desfeita.',
  setup: {
    buildNewApp: "Construir um novo app",
  },
  customTheme: {
    title: "Criar tema personalizado",
    description: "Crie um tema personalizado manualmente ou com geração por IA.",
  },
  editTheme: {
    title: "Editar tema",
    description: "Altere as configurações e o prompt do seu tema personalizado.",
  },
  prompt: {
    createTitle: "Criar novo prompt",
    createDescription: "Crie um novo modelo de prompt para sua biblioteca.",
    editTitle: "Editar prompt",
    editDescription: "Edite seu modelo de prompt.",
  },
  help: {
    needHelp: "Precisa de ajuda com o Morvint Studio?",
    helpOptions: "Se você precisa de ajuda ou quer relatar um problema, estas são as opções:",

    openDocs: "Abrir documentação",

    reportBug: "Relatar um bug",

    preparingReport: "Preparando relato...",
    uploadChatSession: "Enviar sessão de chat",

    preparingUpload: "Preparando envio...",
    failedToLoadChatSession:
      "Falha ao carregar a sessão de chat. Tente novamente ou relate manualmente.",

    conversationLogged:
      "Esta conversa pode ser registrada e usada para melhorar o produto. Não inclua informações sensíveis aqui.",
    typeQuestion: "Digite sua pergunta...",
    sending: "Enviando...",
    send: "Enviar",
    uploadComplete: "Envio concluído",

    okToUpload: "Enviar a sessão de chat?",
    reviewSubmission:
      "Revise as informações que serão enviadas. Elas incluem suas mensagens do chat, informações do sistema e uma cópia do seu código.",
    chatMessages: "Mensagens do chat",

    codebaseSnapshot: "Cópia do código",
    systemInformation: "Informações do sistema",

    logs: "Logs",
    upload: "Enviar",
  },
  screenshot: {
    takeScreenshot: "Fazer uma captura de tela?",
    takeScreenshotRecommended: "Fazer uma captura de tela (recomendado)",
    betterResponses: "Assim você recebe respostas melhores e mais rápidas!",
    fileWithoutScreenshot: "Relatar bug sem captura de tela",
    mightNotHelp: "Ainda vamos tentar responder, mas talvez não possamos ajudar tanto.",

    capturedToClipboard: "Captura copiada para a área de transferência! Cole-a na issue do GitHub.",
    createGithubIssue: "Criar issue no GitHub",
  },
  preview,
  integrations,

  browser,
  files,
  library,
  navigation,
  shared,
  failedCreateChat: "Falha ao criar o chat: {{error}}",
  startingChat: "Iniciando seu chat",
  creatingNewChat: "O Morvint Studio está criando um novo chat no seu app.",
  tests,
  automation,
  machines,
  base,
  app,
  shell,
  lastKnownState: "Último estado conhecido: {{date}}",
};
