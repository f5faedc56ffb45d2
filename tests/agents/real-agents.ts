import { dirname } from 'node:path'

import type { AgentProviderId } from '../../src/shared/agent-catalog/index.ts'

/** What is tried with each agent. */
export type Point =
  | 'first questions'
  | 'first prompt'
  | 'works and is done'
  | 'question, yes'
  | 'question, no'
  | 'background command'
  | 'starts another agent'
  | "stranger's branch"
  | 'in tmux, with a restart'
  | 'on an SSH host'
  | 'stopped'
  | 'failed'
  | 'own history'
  | 'history after archiving'

/** How a real agent differs from the others. */
export interface RealAgent {
  /** The files of its home folder with which it uses the model service, and asks nothing before it works. */
  files?: (service: string, projects: string[]) => Record<string, unknown>
  /** Its variables, as a person sets them in the settings. */
  env?: (service: string) => Record<string, string>
  /** It reaches no service on the program's own Node.js, so it runs on the one that runs npm. */
  needsOlderNode?: true
  /** What its screen shows once it takes text from the person. */
  ready: RegExp
  /** What it shows in a home folder without its files. Absent if it asks nothing there. */
  firstQuestion?: RegExp
  /** What it shows when the person has to choose one of its sessions. They are found by their first text. */
  sessionList?: RegExp
  /** A text after which it asks for permission. By default, it wants to run a command. */
  order?: (file: string) => string
  /** What its screen shows when it asks for permission. Absent if it never does. */
  question?: RegExp
  /** The key that allows it what it asks for, and the one that refuses it. */
  yes?: string
  no?: string
  /** What it shows when it then wants to know what to do instead. Enter says nothing. */
  asksWhy?: RegExp
  /** It can start where a stranger's files are, and asks there before it does anything. On hosts too, or only here. */
  startsCarefully?: 'everywhere' | 'here'
  /** What it shows before it starts there. Enter goes on. */
  folderQuestion?: RegExp
  /** It can end its turn while a command goes on, and does more when that has ended. */
  runsInBackground?: true
  /** Its command for a single answer, which an agent can run too. */
  asks?: string
  /** It stores nothing of a session before its first answer, so a first turn that is killed is lost. */
  storesLate?: true
  /** Of two conversations in one folder, only the one that was used last finds its session. */
  findsLatest?: true
  /** The points that do not hold, with the reason. */
  fails?: Partial<Record<Point, string>>
}

/** What the person has allowed for good, and a stranger has changed. */
export const ALLOWED = './test.sh'

const openAiProvider = (service: string) => ({
  provider: {
    local: {
      npm: '@ai-sdk/openai-compatible',
      name: 'local',
      options: { baseURL: `${service}/v1`, apiKey: 'x' },
      models: { m: { name: 'm' } },
    },
  },
  model: 'local/m',
  permission: { bash: 'ask' },
})

const plugin = { name: '@opencode-ai/plugin', version: '1.19.5' }
const dependencies = { [plugin.name]: plugin.version }
/** What OpenCode installs at its first start with a network. Without it, each start with a plugin tries that first. */
const OPENCODE_PACKAGE = {
  '.config/opencode/package.json': { dependencies },
  '.config/opencode/package-lock.json': {
    lockfileVersion: 3,
    packages: { '': { dependencies }, [`node_modules/${plugin.name}`]: { version: plugin.version } },
  },
  [`.config/opencode/node_modules/${plugin.name}/package.json`]: plugin,
}

export const REAL_AGENTS = {
  claude: {
    files: () => ({
      '.claude.json': {
        hasCompletedOnboarding: true,
        customApiKeyResponses: { approved: ['x'] },
        // It asks this after its first answer.
        hasSeenAutoDefaultNudge: true,
      },
      // Otherwise the model decides by itself whether a command is dangerous.
      '.claude/settings.json': { permissions: { defaultMode: 'default', allow: [`Bash(${ALLOWED})`] } },
    }),
    env: service => ({ ANTHROPIC_BASE_URL: service, ANTHROPIC_API_KEY: 'x' }),
    ready: /❯/,
    firstQuestion: /Choose the text style/,
    question: /Do you want to proceed\?/,
    startsCarefully: 'everywhere',
    runsInBackground: true,
    asks: 'claude -p',
  },
  codex: {
    files: (service, projects) => ({
      '.codex/config.toml': `model = "gpt-5"
model_provider = "local"
[model_providers.local]
name = "local"
base_url = "${service}/v1"
wire_api = "responses"
env_key = "OPENAI_API_KEY"
${projects.map(path => `[projects."${path}"]\ntrust_level = "trusted"\n`).join('')}`,
      '.codex/rules/default.rules': `prefix_rule(pattern=["${ALLOWED}"], decision="allow")\n`,
    }),
    env: () => ({ OPENAI_API_KEY: 'x' }),
    ready: /›/,
    firstQuestion: /Sign in with/,
    sessionList: /Resume a previous session/,
    order: file => `ask: May I touch ${file}?`,
    question: /Would you like to run/,
    startsCarefully: 'everywhere',
    folderQuestion: /Open restricted/,
  },
  gemini: {
    files: () => ({ '.gemini/settings.json': { security: { auth: { selectedType: 'gemini-api-key' } } } }),
    env: service => ({ GOOGLE_GEMINI_BASE_URL: service, GEMINI_API_KEY: 'x' }),
    ready: /Type your message/,
    firstQuestion: /How would you like to authenticate/,
    question: /Allow execution of/,
    startsCarefully: 'here',
  },
  qwen: {
    files: () => ({
      '.qwen/settings.json': { security: { auth: { selectedType: 'openai' } }, model: { name: 'gpt-5' } },
    }),
    env: service => ({ OPENAI_BASE_URL: `${service}/v1`, OPENAI_API_KEY: 'x' }),
    needsOlderNode: true,
    firstQuestion: /Select Authentication Method/,
    ready: /Type your message/,
    question: /Allow execution of/,
  },
  opencode: {
    files: service => ({ '.config/opencode/opencode.json': openAiProvider(service), ...OPENCODE_PACKAGE }),
    ready: /ctrl\+p/,
    question: /Permission required/,
    startsCarefully: 'here',
    asks: 'opencode run',
  },
  kilocode: {
    files: service => ({ '.config/kilo/kilo.json': openAiProvider(service) }),
    ready: /ctrl\+p/,
    question: /Permission required/,
    startsCarefully: 'here',
    asksWhy: /Tell Kilo what to do/,
  },
  pi: {
    files: service => ({
      '.pi/agent/models.json': {
        providers: {
          local: { baseUrl: `${service}/v1`, api: 'openai-completions', apiKey: 'x', models: [{ id: 'm' }] },
        },
      },
    }),
    ready: /─/,
    storesLate: true,
    asks: 'pi -p',
  },
  copilot: {
    files: (_, projects) => ({ '.copilot/config.json': { trustedFolders: projects.map(path => dirname(path)) } }),
    env: service => ({
      COPILOT_PROVIDER_BASE_URL: `${service}/v1`,
      COPILOT_PROVIDER_API_KEY: 'x',
      COPILOT_MODEL: 'gpt-4',
      // Otherwise it looks for a login without a pause, and keeps a processor busy.
      COPILOT_OFFLINE: 'true',
    }),
    ready: /\/ commands/,
    firstQuestion: /Do you trust the files/,
    question: /Do you want to/,
  },
  cline: {
    files: service => ({
      // Otherwise it begins with advertisements, which any key closes.
      '.cline/data/settings/cli-notices.json': {
        shown: { 'cline-cli-cline-pass-intro': true, 'cline-cli-desktop-launch': true },
      },
      '.cline/data/settings/providers.json': {
        version: 1,
        lastUsedProvider: 'openai-compatible',
        providers: {
          'openai-compatible': {
            settings: { provider: 'openai-compatible', apiKey: 'x', model: 'm', baseUrl: `${service}/v1` },
            updatedAt: '2026-12-31T00:00:00.000Z',
            tokenSource: 'manual',
          },
        },
      },
    }),
    ready: /❯/,
    firstQuestion: /Connect a model provider/,
    question: /Approve tool call\?/,
    storesLate: true,
    findsLatest: true,
  },
  continue: {
    files: service => ({
      '.continue/.onboarding_complete': '2026-12-31T00:00:00.000Z',
      '.continue/config.yaml': `name: local
version: 1.0.0
schema: v1
models:
  - name: m
    provider: openai
    model: m
    apiBase: ${service}/v1
    apiKey: x
`,
    }),
    ready: /Ask anything/,
    firstQuestion: /Enter your Anthropic API key/,
    question: /Would you like to continue\?/,
    findsLatest: true,
  },
} satisfies Partial<Record<AgentProviderId, RealAgent>>
