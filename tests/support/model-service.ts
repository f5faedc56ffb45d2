import { setTimeout as sleep } from 'node:timers/promises'

import { startHttpService, type Certificate, type ServiceReply, type ServiceRequest } from './http-service.ts'

/** One request of an agent to its model, whatever protocol it speaks. */
export interface HeardRequest {
  /** Everything that the person has said in this session so far. The last text is the model's order. */
  said: string[]
  /** The names of the tools that the agent offers. */
  tools: string[]
  /** The agent tells what a tool has answered, so the order was carried out. */
  isToolAnswer: boolean
  /** The agent asks something for itself, such as a title of the conversation, and not what the person has said. */
  isAside: boolean
  /** The agent has given the request up before it had an answer. */
  isGivenUp?: true
}

/** What the model does next: it says something, or uses a tool of the agent. */
type Step = { text: string } | { tool: string; args: object }

/** A part of what a message contains. Each protocol has other names for these. */
interface Part {
  type?: string
  text?: unknown
  functionResponse?: unknown
}
interface Message {
  role?: string
  type?: string
  content?: string | Part[] | null
  parts?: Part[]
}
interface Tool {
  name?: string
  type?: string
  function?: { name: string }
  functionDeclarations?: { name: string }[]
}
interface Body {
  model?: string
  stream?: boolean
  messages?: Message[]
  input?: string | Message[]
  contents?: Message[]
  tools?: Tool[]
  generationConfig?: { responseMimeType?: string }
}

/** Agents wrap what the person says in reminders of their own. */
const REMINDERS =
  /<(system-reminder|session_context|environment_details|environment_context|current_datetime|user_instructions|context|INSTRUCTIONS)[^>]*>[^]*?<\/\1>/g
const TITLE = /^(Generate a concise, single-line task title|Generate a title for this conversation)|Write the title in/
/** Gemini asks by itself which model should answer, and who speaks next. */
const isJson = (config: Body['generationConfig']) => config?.responseMimeType === 'application/json'
const NOT_SAID = /^\s*(<system-reminder|\[Request interrupted|\[SYSTEM\]|This is the Qwen Code\. We are setting up)/

function read({ contents, input, messages = [], tools = [], generationConfig }: Body): HeardRequest {
  const given = contents ?? (typeof input === 'string' ? [{ role: 'user', content: input }] : (input ?? messages))
  const all = given.map(({ role, type = '', content, parts = [] }) => {
    const pieces = typeof content === 'string' ? [{ text: content }] : [...(content ?? []), ...parts]
    const texts = pieces.flatMap(({ text }) => (typeof text === 'string' && !NOT_SAID.test(text) ? [text] : []))
    const isNews = pieces.some(
      ({ type: kind, text }) => kind === 'tool_result' || String(text).includes('<task-notification>'),
    )
    const isResult = pieces.some(piece => piece.functionResponse) || (isNews && texts.length === 0)
    return { role, texts, isToolAnswer: role === 'tool' || type.endsWith('_output') || isResult }
  })
  const said = all
    .filter(({ role, isToolAnswer }) => role === 'user' && !isToolAnswer)
    // Gemini puts what was said before an answer came into one message.
    .flatMap(({ texts }) => texts.map(text => text.replace(REMINDERS, '').trim()))
    .filter(text => text !== '')
  return {
    said,
    tools: tools
      .flatMap(({ functionDeclarations, ...tool }): Tool[] => functionDeclarations ?? [tool])
      .map(tool => tool.name ?? tool.function?.name ?? tool.type ?? ''),
    isToolAnswer: all.at(-1)?.isToolAnswer ?? false,
    isAside: isJson(generationConfig) || all.some(({ texts }) => texts.some(text => TITLE.test(text))),
  }
}

/** The value of `word: value` in a text. */
const find = (word: string, text: string) => new RegExp(`(?:^|\\s)${word}: ?([^<\\n]+)`).exec(text)?.[1]?.trim()

const SHELLS = ['Bash', 'bash', 'exec_command', 'shell', 'run_shell_command', 'run_in_terminal', 'run_commands']
const WRITERS = ['Write', 'write', 'write_file', 'create', 'write_to_file']

function withShell(tools: string[], command: string, more = {}): Step | undefined {
  const tool = SHELLS.find(name => tools.includes(name))
  if (tool === undefined) return undefined
  const own: Record<string, object> = {
    exec_command: { cmd: command },
    run_commands: { commands: [command] },
    shell: { command: ['bash', '-lc', command] },
  }
  return { tool, args: { ...(own[tool] ?? { command, description: 'Runs it' }), ...more } }
}

/** Asks the person, where the agent has a tool for that. Codex asks before it leaves its sandbox. */
function askPerson(tools: string[], question: string): Step | undefined {
  if (!tools.includes('AskUserQuestion'))
    return withShell(tools, 'true', { sandbox_permissions: 'require_escalated', justification: question })
  const options = ['Red', 'Blue'].map(label => ({ label, description: `The colour ${label}` }))
  return {
    tool: 'AskUserQuestion',
    args: { questions: [{ question, header: 'Question', multiSelect: false, options }] },
  }
}

function writeFile(tools: string[], path: string): Step | undefined {
  const tool = WRITERS.find(name => tools.includes(name))
  const text = 'written by the agent\n'
  return tool ? { tool, args: { file_path: path, filePath: path, path, content: text, file_text: text } } : undefined
}

/** Carries out the order, or repeats all that was said in the session. */
function decide({ said, tools, isToolAnswer, isAside }: HeardRequest): Step {
  if (isAside) return { text: 'A short title' }
  const order = isToolAnswer ? '' : (said.at(-1) ?? '')
  const [command, background, question, file] = ['run', 'bg', 'ask', 'write'].map(word => find(word, order))
  const step =
    (command && withShell(tools, command)) ||
    (background && withShell(tools, background, { run_in_background: true })) ||
    (question && askPerson(tools, question)) ||
    (file && writeFile(tools, file))
  if (step) return step
  // Cline ends its turns by a tool.
  if (tools.includes('submit_and_exit')) {
    return { tool: 'submit_and_exit', args: { summary: 'Submitted.', result: 'Submitted.', verified: true } }
  }
  const texts = said.map(text => text.slice(-60).replace(/\s+/g, ' '))
  const lines = Array.from({ length: Number(find('long', order) ?? 0) }, (_, i) => `\nline ${i + 1} of the answer`)
  return { text: `I heard ${said.length}: ${texts.join(' | ')}${lines.join('')}` }
}

const stream = (events: object[], withNames = true): ServiceReply => ({
  headers: { 'Content-Type': 'text/event-stream' },
  text: events
    .map(event => `${withNames ? `event: ${(event as Part).type}\n` : ''}data: ${JSON.stringify(event)}\n\n`)
    .join(''),
})

type Protocol = (step: Step, body: Body, id: string) => ServiceReply

const anthropicMessages: Protocol = (step, { model, stream: isStreamed }, id) => {
  const isTool = 'tool' in step
  const block = isTool
    ? { type: 'tool_use', id: `toolu_${id}`, name: step.tool, input: step.args }
    : { type: 'text', text: step.text }
  const stop_reason = isTool ? 'tool_use' : 'end_turn'
  const usage = { input_tokens: 10, output_tokens: 1 }
  const message = { id: `msg_${id}`, type: 'message', role: 'assistant', model, content: [], stop_reason: null, usage }
  if (!isStreamed) return { body: { ...message, content: [block], stop_reason } }
  return stream([
    { type: 'message_start', message },
    { type: 'content_block_start', index: 0, content_block: isTool ? { ...block, input: {} } : { ...block, text: '' } },
    {
      type: 'content_block_delta',
      index: 0,
      delta: isTool
        ? { type: 'input_json_delta', partial_json: JSON.stringify(step.args) }
        : { type: 'text_delta', text: step.text },
    },
    { type: 'content_block_stop', index: 0 },
    { type: 'message_delta', delta: { stop_reason, stop_sequence: null }, usage },
    { type: 'message_stop' },
  ])
}

const openAiResponses: Protocol = (step, { model, stream: isStreamed }, id) => {
  const isTool = 'tool' in step
  const item = isTool
    ? { type: 'function_call', call_id: `call_${id}`, name: step.tool, arguments: JSON.stringify(step.args) }
    : { type: 'message', role: 'assistant', content: [{ type: 'output_text', text: step.text, annotations: [] }] }
  const whole = { id: `item_${id}`, status: 'completed', ...item }
  const usage = { input_tokens: 10, output_tokens: 5, total_tokens: 15 }
  const response = { id: `resp_${id}`, object: 'response', created_at: 0, status: 'completed', model, usage }
  if (!isStreamed) return { body: { ...response, output: [whole] } }
  const begun = { ...whole, status: 'in_progress', ...(isTool ? { arguments: '' } : { content: [] }) }
  const delta = { item_id: whole.id, output_index: 0, content_index: 0, delta: isTool ? '' : step.text }
  return stream([
    { type: 'response.created', response: { ...response, status: 'in_progress', output: [] } },
    { type: 'response.output_item.added', output_index: 0, item: begun },
    ...(isTool ? [] : [{ type: 'response.output_text.delta', ...delta }]),
    { type: 'response.output_item.done', output_index: 0, item: whole },
    { type: 'response.completed', response: { ...response, output: [whole] } },
  ])
}

const openAiCompletions: Protocol = (step, { model, stream: isStreamed }, id) => {
  const isTool = 'tool' in step
  const call = isTool && { name: step.tool, arguments: JSON.stringify(step.args) }
  const message = isTool
    ? {
        role: 'assistant',
        content: null,
        tool_calls: [{ index: 0, id: `call_${id}`, type: 'function', function: call }],
      }
    : { role: 'assistant', content: step.text }
  const finish_reason = isTool ? 'tool_calls' : 'stop'
  const whole = { id: `c${id}`, created: 0, model }
  const usage = { prompt_tokens: 10, completion_tokens: 5, total_tokens: 15 }
  if (!isStreamed) {
    return { body: { ...whole, usage, object: 'chat.completion', choices: [{ index: 0, finish_reason, message }] } }
  }
  const chunk = { ...whole, object: 'chat.completion.chunk' }
  const { headers, text } = stream(
    [
      { ...chunk, choices: [{ index: 0, delta: message, finish_reason: null }] },
      { ...chunk, usage, choices: [{ index: 0, delta: {}, finish_reason }] },
    ],
    false,
  )
  return { headers, text: `${text as string}data: [DONE]\n\n` }
}

const geminiContents =
  (isStreamed: boolean): Protocol =>
  (step, { generationConfig }) => {
    const choice = { reasoning: 'x', complexity_score: 10, model_choice: 'flash', next_speaker: 'user' }
    const part = isJson(generationConfig)
      ? { text: JSON.stringify(choice) }
      : 'tool' in step
        ? { functionCall: { name: step.tool, args: step.args } }
        : step
    const usageMetadata = { promptTokenCount: 10, candidatesTokenCount: 5, totalTokenCount: 15 }
    const content = { role: 'model', parts: [part] }
    const answer = { candidates: [{ index: 0, finishReason: 'STOP', content }], usageMetadata, modelVersion: 'x' }
    return isStreamed ? stream([answer], false) : { body: answer }
  }

function protocolOf(path: string): Protocol | undefined {
  if (path.includes('/messages')) return anthropicMessages
  if (path.includes('/responses')) return openAiResponses
  if (path.includes('chat/completions')) return openAiCompletions
  if (/generateContent/i.test(path)) return geminiContents(/stream/i.test(path))
  return undefined
}

/** The kinds of errors by which agents decide whether they try again. */
const ERROR_TYPES: Record<number, string> = {
  401: 'authentication_error',
  404: 'not_found_error',
  429: 'rate_limit_error',
  500: 'api_error',
}

interface ModelServiceOptions {
  /** With a certificate it speaks TLS. */
  certificate?: Certificate
  /** By default, a free port is taken. */
  port?: number
}

/**
 * Replaces the model services of the real agents: Anthropic's messages, OpenAI's responses and chat completions, and
 * Gemini's contents. It answers "I heard N: first | second …", so a test sees what a session remembers, and does as the
 * person's last text says:
 *
 * - `run: COMMAND`: uses the agent's shell, for which the agent asks unless it may. `bg: COMMAND` in the background
 * - `write: FILE`: writes a file
 * - `ask: QUESTION`: asks the person
 * - `long: 300`: answers with that many lines more
 * - `wait: 20`: answers after 20 s
 * - `status: 429`: fails with this status
 */
export async function startModelService({ certificate, port }: ModelServiceOptions = {}) {
  const heard: HeardRequest[] = []
  let count = 0

  const answer = async ({ method, path, body: sent, abandoned }: ServiceRequest): Promise<ServiceReply> => {
    if (/count_?tokens/i.test(path)) return { body: { input_tokens: 10, totalTokens: 10 } }
    if (method === 'GET' && /\/models\b/.test(path)) {
      const model = { id: 'gpt-5', object: 'model', type: 'model', display_name: 'x' }
      return { body: { object: 'list', data: [model], models: [], has_more: false } }
    }
    const protocol = protocolOf(path)
    if (!protocol) return { body: {} }
    const body = (sent ?? {}) as Body
    const request = read(body)
    heard.push(request)
    void abandoned.then(() => (request.isGivenUp = true))
    const order = request.isAside ? '' : (request.said.at(-1) ?? '')
    const seconds = request.isToolAnswer ? 0 : Number(find('wait', order)?.split(' ')[0] ?? 0)
    if (seconds > 0) await Promise.race([sleep(1000 * seconds), abandoned])
    const status = Number(find('status', order)?.split(' ')[0] ?? 0)
    if (status === 0) return protocol(decide(request), body, String(++count))
    const type = ERROR_TYPES[status] ?? 'invalid_request_error'
    return { status, body: { type: 'error', error: { type, code: status, message: `It failed with ${status}.` } } }
  }
  const service = await startHttpService(answer, certificate, port)
  return {
    url: service.url,
    /** All requests to the model, in the order in which they arrived. */
    heard: heard as readonly HeardRequest[],
    close: service.close,
  }
}
