/** One text in each language that the user can choose. */
export type TextInAllLanguages = Readonly<Record<"en" | "es" | "ko" | "pt-BR" | "zh-CN", string>>;

/** What the page and its search show of a setting. */
export interface SettingWords {
  /** Of its row on the page. */
  id: string;
  /** The section of the settings page that shows it. */
  section: "general" | "workflow" | "ai" | "advanced" | "experiments";
  /**
   * Needs all five languages of TextInAllLanguages: an entry without ko, say, does not compile. A
   * language added to that type therefore shows up as an error at each label and description until
   * its text is written. The texts lie here as plain data, so whoever shows one picks it by the
   * language key, as in label["pt-BR"]. For a select this names the whole row, such as "Max Tool
   * Calls (Agent)", while its choices have labels of their own, such as "High (500)".
   */
  label: TextInAllLanguages;
  /**
   * Optional, since a select can leave the explanation to its options: neither entry of
   * selectSettings has a description of its own, but each of their options brings one. A switch
   * has no options, so this is the one place for its explanation, and each entry of switchSettings
   * fills it. Code that shows a setting must still cope with undefined, because the type promises
   * no text. Once given, it needs all five languages, as the record has no optional keys; an
   * English text alone does not compile.
   */
  description?: TextInAllLanguages;
  /** The search also finds it by these. */
  keywords: readonly string[];
}

/**
 * Adds a single field to the words, and that field has three states. Both true and false are
 * written into a new record by defaultUserSettings: enableAppBlueprint starts as true,
 * enableMultiWindow as false. Left out, as in blockUnsafeNpmPackages, autoApproveSafeMcpTools and
 * enableSelectAppFromHomeChatInput, it keeps the key out of the record, so that "not chosen" stays
 * distinct from "off". Adding isOn: false to such an entry is therefore a change of behaviour: new
 * records would hold false as though the user had chosen it, and the settings test expects no key
 * for blockUnsafeNpmPackages.
 */
interface SwitchSetting extends SettingWords {
  /** For a user who has changed nothing. */
  isOn?: boolean;
}

/**
 * Returns its argument unchanged; the work is in the types. Name is inferred from the keys of the
 * literal, so the result has exactly these names and SwitchName can be read from it. An annotation
 * as Record<string, SwitchSetting> would check the entries too, but keyof would then no longer
 * tell a misspelt name from a real one. Missing keywords, an unknown section or a misspelt
 * property such as isOm is a compile error. Each entry comes out as a SwitchSetting, so isOn reads
 * as boolean or undefined throughout, which is what switchDefaults tests for.
 */
const define = <Name extends string>(settings: Record<Name, SwitchSetting>) => settings;

/** Each setting that is a plain switch. The settings file, the page and its search are made from these. */
export const switchSettings = define({
  enableAppBlueprint: {
    id: "setting-app-blueprint",
    section: "workflow",
    isOn: true,
    label: {
      en: "App Blueprint",
      "zh-CN": "应用蓝图",
      "pt-BR": "Blueprint do app",
      es: "Plano de la app",
      ko: "앱 청사진",
    },
    description: {
      en: "When creating a new app, generate a lightweight app blueprint (name, design, color, template) before building.",
      "zh-CN": "创建新应用时，先生成一份简单的应用蓝图（名称、设计、颜色、模板），再开始构建。",
      "pt-BR":
        "Ao criar um novo app, gera um blueprint simples (nome, design, cor, modelo) antes de construir.",
      es: "Al crear una app, genera un plano sencillo (nombre, diseño, color, plantilla) antes de construirla.",
      ko: "새 앱을 만들 때 먼저 간단한 앱 청사진(이름, 디자인, 색상, 템플릿)을 생성한 다음 만들기 시작합니다.",
    },
    keywords: ["blueprint", "app", "new app", "template", "questionnaire", "design", "workflow"],
  },
  enableTestingForNewApps: {
    id: "setting-testing-for-new-apps",
    section: "workflow",
    isOn: false,
    label: {
      en: "Enable Testing for New Apps",
      "zh-CN": "为新应用启用测试",
      "pt-BR": "Ativar testes em novos apps",
      es: "Activar las pruebas en las apps nuevas",
      ko: "새 앱에 테스트 사용",
    },
    description: {
      en: "When creating a new app, opt it into AI E2E testing by default. This only affects apps created while this setting is on; existing apps are unchanged.",
      "zh-CN":
        "创建新应用时，默认为其启用 AI 端到端测试。仅影响此设置开启期间创建的应用；现有应用不变。",
      "pt-BR":
        "Ao criar um novo app, ativa por padrão os testes E2E com IA. Afeta apenas apps criados com esta opção ligada; os existentes não mudam.",
      es: "Al crear una app, activa de forma predeterminada las pruebas E2E con IA. Solo afecta a las apps creadas con esta opción activada; las existentes no cambian.",
      ko: "새 앱을 만들 때 AI E2E 테스트를 기본으로 켭니다. 이 설정이 켜져 있는 동안 만든 앱에만 적용되며 기존 앱은 바뀌지 않습니다.",
    },
    keywords: ["testing", "tests", "e2e", "new app", "opt in", "default", "workflow"],
  },
  autoExpandPreviewPanel: {
    id: "setting-auto-expand-preview",
    section: "workflow",
    isOn: true,
    label: {
      en: "Auto-expand preview panel",
      "zh-CN": "自动展开预览面板",
      "pt-BR": "Expandir o painel de prévia automaticamente",
      es: "Desplegar automáticamente el panel de vista previa",
      ko: "미리보기 패널 자동 펼치기",
    },
    description: {
      en: "Automatically expand the preview panel when code changes are made.",
      "zh-CN": "代码更改时自动展开预览面板。",
      "pt-BR": "Expande o painel de prévia automaticamente quando houver mudanças no código.",
      es: "Despliega automáticamente el panel de vista previa cuando cambia el código.",
      ko: "코드가 변경되면 미리보기 패널을 자동으로 펼칩니다.",
    },
    keywords: ["preview", "expand", "panel", "automatic", "auto"],
  },
  enableContextCompaction: {
    id: "setting-context-compaction",
    section: "ai",
    isOn: true,
    label: {
      en: "Context Compaction",
      "zh-CN": "上下文压缩",
      "pt-BR": "Compactação do contexto",
      es: "Compactación del contexto",
      ko: "컨텍스트 압축",
    },
    description: {
      en: "Automatically compact long conversations to stay within context limits. Original messages are preserved in the app data directory.",
      "zh-CN": "自动压缩较长的对话，以保持在上下文限制内。原始消息保存在应用数据目录中。",
      "pt-BR":
        "Compacta automaticamente conversas longas para caberem nos limites de contexto. As mensagens originais são preservadas no diretório de dados do aplicativo.",
      es: "Compacta automáticamente las conversaciones largas para no superar los límites del contexto. Los mensajes originales se conservan en el directorio de datos de la aplicación.",
      ko: "긴 대화를 자동으로 압축해 컨텍스트 제한을 넘지 않게 합니다. 원래 메시지는 앱 데이터 디렉터리에 보관됩니다.",
    },
    keywords: ["context", "compaction", "compact", "summarize", "tokens", "window", "memory"],
  },
  enableSandboxScriptExecution: {
    id: "setting-enable-sandbox-script-execution",
    section: "advanced",
    isOn: true,
    label: {
      en: "Enable sandbox script execution",
      "zh-CN": "启用沙盒脚本执行",
      "pt-BR": "Ativar a execução de scripts em sandbox",
      es: "Activar la ejecución de scripts en un entorno aislado",
      ko: "샌드박스 스크립트 실행 사용",
    },
    description: {
      en: "Allow local-agent attachment scripts to inspect files with execute_sandbox_script.",
      "zh-CN": "允许本地智能体的附件脚本使用 execute_sandbox_script 检查文件。",
      "pt-BR":
        "Permite que scripts de anexos do agente local inspecionem arquivos com execute_sandbox_script.",
      es: "Permite que los scripts del agente local inspeccionen archivos adjuntos con execute_sandbox_script.",
      ko: "로컬 에이전트의 첨부 파일 스크립트가 execute_sandbox_script로 파일을 검사하도록 허용합니다.",
    },
    keywords: ["script", "scripts", "sandbox", "attachments", "mustard", "agent"],
  },
  blockUnsafeNpmPackages: {
    id: "setting-block-unsafe-npm-packages",
    section: "advanced",
    label: {
      en: "Block unsafe npm packages",
      "zh-CN": "阻止不安全的 npm 包",
      "pt-BR": "Bloquear pacotes npm inseguros",
      es: "Bloquear paquetes npm inseguros",
      ko: "안전하지 않은 npm 패키지 차단",
    },
    description: {
      en: "Uses the Socket package-security service to detect unsafe packages and block them.",
      "zh-CN": "使用 Socket 包安全服务检测并阻止不安全的包。",
      "pt-BR":
        "Usa o serviço de segurança de pacotes Socket para detectar e bloquear pacotes inseguros.",
      es: "Usa el servicio de seguridad de paquetes Socket para detectar y bloquear paquetes inseguros.",
      ko: "Socket 패키지 보안 서비스로 안전하지 않은 패키지를 찾아 차단합니다.",
    },
    keywords: ["socket", "npm", "firewall", "package", "unsafe", "security"],
  },
  autoApproveNonSchemaSql: {
    id: "setting-auto-approve-non-schema-sql",
    section: "advanced",
    isOn: true,
    label: {
      en: "Skip consent for non-schema SQL",
      "zh-CN": "非架构 SQL 免确认",
      "pt-BR": "Dispensar confirmação para SQL que não altera o esquema",
      es: "Omitir la confirmación del SQL que no cambia el esquema",
      ko: "스키마를 바꾸지 않는 SQL은 묻지 않기",
    },
    description: {
      en: "In Agent mode, skip the consent prompt when running SQL that does not change the database schema. Schema changes still require approval.",
      "zh-CN": "在智能体模式下，运行不更改数据库架构的 SQL 时不再请求确认。架构更改仍需批准。",
      "pt-BR":
        "No modo agente, dispensa a confirmação ao executar SQL que não altera o esquema do banco de dados. Mudanças de esquema ainda exigem aprovação.",
      es: "En el modo agente, omite la confirmación al ejecutar SQL que no cambia el esquema de la base de datos. Los cambios de esquema siguen necesitando aprobación.",
      ko: "에이전트 모드에서 데이터베이스 스키마를 바꾸지 않는 SQL은 확인 없이 실행합니다. 스키마 변경은 여전히 승인이 필요합니다.",
    },
    keywords: ["sql", "database", "consent", "approve", "schema", "agent", "supabase", "neon"],
  },
  enableMultiWindow: {
    id: "setting-enable-multi-window",
    section: "experiments",
    isOn: false,
    label: {
      en: "Enable multiple windows",
      "zh-CN": "启用多窗口",
      "pt-BR": "Ativar várias janelas",
      es: "Activar varias ventanas",
      ko: "여러 창 사용",
    },
    description: {
      en: 'Show the experimental "Open in New Window" action in app context menus.',
      "zh-CN": "在应用的右键菜单中显示实验性的“在新窗口中打开”操作。",
      "pt-BR": 'Mostra a ação experimental "Abrir em nova janela" nos menus de contexto dos apps.',
      es: 'Muestra la acción experimental "Abrir en una ventana nueva" en los menús contextuales de las apps.',
      ko: '앱의 상황에 맞는 메뉴에 실험적인 "새 창에서 열기" 작업을 표시합니다.',
    },
    keywords: ["window", "multiple", "multi-window", "app", "context menu", "experiment"],
  },
  autoApproveSafeMcpTools: {
    id: "setting-auto-approve-safe-mcp-tools",
    section: "experiments",
    label: {
      en: "Skip consent for safe MCP tools",
      "zh-CN": "安全的 MCP 工具免确认",
      "pt-BR": "Dispensar confirmação para ferramentas MCP seguras",
      es: "Omitir la confirmación de las herramientas MCP seguras",
      ko: "안전한 MCP 도구는 묻지 않기",
    },
    description: {
      en: "In Agent mode, use a fast model to judge each MCP tool call and skip the consent prompt for ones that look safe. Risky actions (deleting data, sending messages, changing access) still ask.",
      "zh-CN":
        "在智能体模式下，使用快速模型判断每次 MCP 工具调用，对看起来安全的调用不再请求确认。有风险的操作（删除数据、发送消息、更改访问权限）仍会询问。",
      "pt-BR":
        "No modo agente, usa um modelo rápido para avaliar cada chamada de ferramenta MCP e dispensa a confirmação das que parecem seguras. Ações arriscadas (excluir dados, enviar mensagens, mudar acessos) ainda perguntam.",
      es: "En el modo agente, usa un modelo rápido para valorar cada llamada a una herramienta MCP y omite la confirmación de las que parecen seguras. Las acciones arriesgadas (eliminar datos, enviar mensajes, cambiar accesos) se siguen preguntando.",
      ko: "에이전트 모드에서 빠른 모델로 MCP 도구 호출을 하나씩 판단해 안전해 보이면 묻지 않습니다. 위험한 작업(데이터 삭제, 메시지 전송, 접근 권한 변경)은 계속 묻습니다.",
    },
    keywords: ["mcp", "consent", "approve", "tool", "agent", "safe", "auto", "experiment"],
  },
  enablePnpmMinimumReleaseAgeWarning: {
    id: "setting-enable-pnpm-minimum-release-age-warning",
    section: "experiments",
    isOn: true,
    label: {
      en: "Enable pnpm upgrade warning",
      "zh-CN": "启用 pnpm 升级警告",
      "pt-BR": "Ativar o aviso de atualização do pnpm",
      es: "Activar el aviso de actualización de pnpm",
      ko: "pnpm 업그레이드 경고 사용",
    },
    description: {
      en: "Show the pnpm release-age warning toast and one-click pnpm upgrade action.",
      "zh-CN": "显示 pnpm 发布时间警告和一键升级 pnpm 的操作。",
      "pt-BR": "Mostra o aviso de idade de versão do pnpm e a ação de atualizá-lo com um clique.",
      es: "Muestra el aviso sobre la antigüedad de las versiones de pnpm y la acción para actualizarlo con un clic.",
      ko: "pnpm 릴리스 기간 경고와 한 번의 클릭으로 pnpm을 업그레이드하는 작업을 표시합니다.",
    },
    keywords: ["pnpm", "npm", "package", "release", "warning", "toast", "upgrade", "experiment"],
  },
  enableSelectAppFromHomeChatInput: {
    id: "setting-enable-select-app-from-home-chat-input",
    section: "experiments",
    label: {
      en: "Enable Select App from Home Chat Input",
      "zh-CN": "启用从主页聊天输入框选择应用",
      "pt-BR": "Ativar a seleção de app na caixa de mensagem da tela inicial",
      es: "Activar la selección de app en el mensaje de la pantalla de inicio",
      ko: "홈 채팅 입력란에서 앱 선택 사용",
    },
    description: {
      en: "Show an app selector in the home chat input to start a chat referencing an existing app.",
      "zh-CN": "在主页聊天输入框中显示应用选择器，以便开始引用现有应用的聊天。",
      "pt-BR":
        "Mostra um seletor de apps na caixa de mensagem da tela inicial para iniciar um chat que faça referência a um app existente.",
      es: "Muestra un selector de apps en el mensaje de la pantalla de inicio para empezar un chat que haga referencia a una app existente.",
      ko: "홈 채팅 입력란에 앱 선택기를 표시해 기존 앱을 참조하는 채팅을 시작할 수 있게 합니다.",
    },
    keywords: ["app", "select", "home", "chat", "experiment", "input"],
  },
  enableCodeExplorer: {
    id: "setting-enable-code-explorer",
    section: "experiments",
    isOn: true,
    label: {
      en: "Enable code explorer",
      "zh-CN": "启用代码浏览器",
      "pt-BR": "Ativar o explorador de código",
      es: "Activar el explorador de código",
      ko: "코드 탐색기 사용",
    },
    description: {
      en: "Let the local agent explore configured TypeScript projects with a compiler-backed code graph.",
      "zh-CN": "让本地智能体通过由编译器支持的代码图探索已配置的 TypeScript 项目。",
      "pt-BR":
        "Permite que o agente local explore projetos TypeScript configurados com um grafo de código gerado pelo compilador.",
      es: "Permite que el agente local explore proyectos de TypeScript configurados con un grafo de código generado por el compilador.",
      ko: "로컬 에이전트가 컴파일러 기반 코드 그래프로 설정된 TypeScript 프로젝트를 탐색하게 합니다.",
    },
    keywords: ["code", "explorer", "typescript", "symbol", "graph", "agent", "tools", "experiment"],
  },
});

/**
 * The union of the keys above, so it grows with each new entry and no second list has to be kept
 * in step. A key is also the property name in the record that defaultUserSettings builds, and
 * shouldWarnPnpmMinimumReleaseAge reads enablePnpmMinimumReleaseAgeWarning under that name, so
 * renaming one reaches beyond this list. It cannot be derived from the id: enableAppBlueprint has
 * the row "setting-app-blueprint", without the "enable". A new entry with isOn gets into the
 * default record through switchDefaults without any further edit; one without it stays absent
 * there until a value is set.
 */
export type SwitchName = keyof typeof switchSettings;
