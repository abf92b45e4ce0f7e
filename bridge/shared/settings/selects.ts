/*
 * Describes, as plain data, the settings that take one value from a list. Each entry joins a Zod
 * schema, the value that counts while nothing is stored, and the choices to offer, and define
 * makes the compiler check that the three agree in type. The words of a row have the same shape as
 * those of a switch; they come in as types only, so nothing of switches.ts is loaded for them.
 * defaultUserSettings writes none of these settings, which is why a reader has to fall back on
 * standard itself.
 */
import { z } from "zod";
import type { SettingWords, TextInAllLanguages } from "./switches.ts";

/**
 * The schema sets the type of standard and of each option's value. Types do not carry ranges,
 * though: for z.number().int().min(50).max(800) the output is just number, so an option of 49
 * would compile and then be refused when a change is parsed. Keep standard and the options within
 * the schema's limits by hand.
 */
interface SelectSetting<Schema extends z.ZodType> extends SettingWords {
  /**
   * Wider than the list of options: 300 tool-call steps pass although no option has that value.
   * Code that looks up the option for a stored value must therefore expect to find none.
   */
  schema: Schema;
  /** For a user who has chosen nothing. It is not stored, so that it follows that of a later version. */
  standard: z.output<Schema>;
  /**
   * Listed from the smallest value to the largest in both settings, with standard among them: 3
   * turns and 250 steps each have an option labelled as the default. A new standard needs that
   * label moved as well.
   */
  options: readonly {
    /**
     * The typed value, not its text: 250 and not "250", which z.number() would refuse. A control
     * that works with texts has to convert before it saves.
     */
    value: z.output<Schema>;
    /**
     * The number is written into each text, as in "High (500)" for 500, so a changed value means
     * changing the label in all five languages, and some descriptions too.
     */
    label: TextInAllLanguages;
    /** Takes the place of the row's description while the option is chosen. */
    description?: TextInAllLanguages;
  }[];
}

/**
 * Returns the setting as it is and serves only to infer Schema anew for each entry. Thus standard
 * and the options are checked against that entry's own schema, and the schema keeps its precise
 * type instead of being widened to z.ZodType, whose output is unknown. A later setting made from
 * z.enum would have its options limited to the members of that enum.
 */
const define = <Schema extends z.ZodType>(setting: SelectSetting<Schema>) => setting;

/** Each setting that is one of several values. The settings file, the page and its search are made from these. */
export const selectSettings = {
  /** Turns of the user before the current one. */
  maxChatTurnsInContext: define({
    id: "setting-max-chat-turns",
    section: "ai",
    schema: z.number(),
    standard: 3,
    label: {
      en: "Max Chat Turns in Context",
      "zh-CN": "上下文中的最大聊天轮数",
      "pt-BR": "Máximo de turnos de chat no contexto",
      es: "Máximo de turnos de chat en el contexto",
      ko: "컨텍스트의 최대 채팅 턴 수",
    },
    keywords: ["turns", "max", "conversation", "limit", "chat"],
    options: [
      {
        value: 2,
        label: {
          en: "Economy (2)",
          "zh-CN": "经济 (2)",
          "pt-BR": "Econômico (2)",
          es: "Económico (2)",
          ko: "절약 (2)",
        },
        description: {
          en: "Minimal context to reduce token usage and improve response times.",
          "zh-CN": "最少的上下文，减少令牌用量并加快响应。",
          "pt-BR": "Contexto mínimo para reduzir o uso de tokens e acelerar as respostas.",
          es: "Contexto mínimo para reducir el uso de tokens y acelerar las respuestas.",
          ko: "토큰 사용량을 줄이고 응답 속도를 높이기 위한 최소 컨텍스트입니다.",
        },
      },
      {
        value: 3,
        label: {
          en: "Default (3)",
          "zh-CN": "默认 (3)",
          "pt-BR": "Padrão (3)",
          es: "Predeterminado (3)",
          ko: "기본 (3)",
        },
        description: {
          en: "Balanced context size for most conversations.",
          "zh-CN": "适合大多数对话的均衡上下文大小。",
          "pt-BR": "Tamanho de contexto equilibrado para a maioria das conversas.",
          es: "Tamaño de contexto equilibrado para la mayoría de las conversaciones.",
          ko: "대부분의 대화에 알맞은 컨텍스트 크기입니다.",
        },
      },
      {
        value: 5,
        label: {
          en: "Plus (5)",
          "zh-CN": "增强 (5)",
          "pt-BR": "Plus (5)",
          es: "Plus (5)",
          ko: "플러스 (5)",
        },
        description: {
          en: "Slightly higher context size for detailed conversations.",
          "zh-CN": "略大的上下文，适合详细的对话。",
          "pt-BR": "Contexto um pouco maior para conversas detalhadas.",
          es: "Contexto algo mayor para conversaciones detalladas.",
          ko: "자세한 대화를 위한 조금 더 큰 컨텍스트입니다.",
        },
      },
      {
        value: 10,
        label: {
          en: "High (10)",
          "zh-CN": "高 (10)",
          "pt-BR": "Alto (10)",
          es: "Alto (10)",
          ko: "높음 (10)",
        },
        description: {
          en: "Extended context for complex conversations requiring more history.",
          "zh-CN": "扩展的上下文，适合需要更多历史记录的复杂对话。",
          "pt-BR": "Contexto estendido para conversas complexas que exigem mais histórico.",
          es: "Contexto ampliado para conversaciones complejas que necesitan más historial.",
          ko: "더 많은 기록이 필요한 복잡한 대화를 위한 확장 컨텍스트입니다.",
        },
      },
      {
        value: 100,
        label: {
          en: "Max (100)",
          "zh-CN": "最大 (100)",
          "pt-BR": "Máximo (100)",
          es: "Máximo (100)",
          ko: "최대 (100)",
        },
        description: {
          en: "Maximum context (not recommended due to cost and speed).",
          "zh-CN": "最大上下文（由于成本和速度，不推荐）。",
          "pt-BR": "Contexto máximo (não recomendado, por custo e velocidade).",
          es: "Contexto máximo (no recomendado por coste y velocidad).",
          ko: "최대 컨텍스트입니다(비용과 속도 때문에 권장하지 않음).",
        },
      },
    ],
  }),
  /** Tool-call steps of one agent turn. */
  maxToolCallSteps: define({
    id: "setting-max-tool-call-steps",
    section: "ai",
    schema: z.number().int().min(50).max(800),
    standard: 250,
    label: {
      en: "Max Tool Calls (Agent)",
      "zh-CN": "最大工具调用次数（智能体）",
      "pt-BR": "Máximo de chamadas de ferramentas (agente)",
      es: "Máximo de llamadas a herramientas (agente)",
      ko: "최대 도구 호출 수(에이전트)",
    },
    keywords: ["tool", "calls", "max", "limit", "agent", "steps", "local", "loop"],
    options: [
      {
        value: 50,
        label: {
          en: "Low (50)",
          "zh-CN": "低 (50)",
          "pt-BR": "Baixo (50)",
          es: "Bajo (50)",
          ko: "낮음 (50)",
        },
        description: {
          en: "Limits tool calls to 50. Good for focused tasks.",
          "zh-CN": "将工具调用限制为 50 次。适合目标明确的任务。",
          "pt-BR": "Limita as chamadas de ferramentas a 50. Bom para tarefas focadas.",
          es: "Limita las llamadas a herramientas a 50. Adecuado para tareas concretas.",
          ko: "도구 호출을 50회로 제한합니다. 범위가 좁은 작업에 적합합니다.",
        },
      },
      {
        value: 100,
        label: {
          en: "Medium (100)",
          "zh-CN": "中 (100)",
          "pt-BR": "Médio (100)",
          es: "Medio (100)",
          ko: "보통 (100)",
        },
        description: {
          en: "Moderate limit for straightforward multi-step tasks.",
          "zh-CN": "适中的限制，适合简单的多步骤任务。",
          "pt-BR": "Limite moderado para tarefas simples de várias etapas.",
          es: "Límite moderado para tareas sencillas de varios pasos.",
          ko: "단순한 여러 단계 작업을 위한 적당한 제한입니다.",
        },
      },
      {
        value: 250,
        label: {
          en: "Default (250)",
          "zh-CN": "默认 (250)",
          "pt-BR": "Padrão (250)",
          es: "Predeterminado (250)",
          ko: "기본 (250)",
        },
        description: {
          en: "Balanced limit for most tasks.",
          "zh-CN": "适合大多数任务的均衡限制。",
          "pt-BR": "Limite equilibrado para a maioria das tarefas.",
          es: "Límite equilibrado para la mayoría de las tareas.",
          ko: "대부분의 작업에 알맞은 제한입니다.",
        },
      },
      {
        value: 500,
        label: {
          en: "High (500)",
          "zh-CN": "高 (500)",
          "pt-BR": "Alto (500)",
          es: "Alto (500)",
          ko: "높음 (500)",
        },
        description: {
          en: "Extended limit for complex, long-running tasks (may increase cost and time).",
          "zh-CN": "扩展的限制，适合复杂的长时间任务（可能增加成本和时间）。",
          "pt-BR":
            "Limite estendido para tarefas complexas e longas (pode aumentar o custo e o tempo).",
          es: "Límite ampliado para tareas complejas y largas (puede aumentar el coste y el tiempo).",
          ko: "복잡하고 오래 걸리는 작업을 위한 확장 제한입니다(비용과 시간이 늘 수 있음).",
        },
      },
      {
        value: 800,
        label: {
          en: "Maximum (800)",
          "zh-CN": "最大 (800)",
          "pt-BR": "Máximo (800)",
          es: "Máximo (800)",
          ko: "최대 (800)",
        },
        description: {
          en: "Allows up to 800 tool calls for exceptionally large tasks.",
          "zh-CN": "允许最多 800 次工具调用，适合特别大的任务。",
          "pt-BR": "Permite até 800 chamadas de ferramentas para tarefas excepcionalmente grandes.",
          es: "Permite hasta 800 llamadas a herramientas para tareas excepcionalmente grandes.",
          ko: "아주 큰 작업을 위해 도구를 최대 800회까지 호출할 수 있습니다.",
        },
      },
    ],
  }),
};

/**
 * Follows the keys of selectSettings, at present "maxChatTurnsInContext" and "maxToolCallSteps".
 * This works because the constant has no annotation of its own; one with string keys would turn
 * the type into string.
 */
export type SelectName = keyof typeof selectSettings;
