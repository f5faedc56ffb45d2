import { getProvider } from '#shared/agent-catalog/index.ts'
import type { Conversation } from '#shared/conversations.ts'
import { agentBeganAnewChannel, agentSessionExitedChannel } from '#shared/events.ts'
import { makePtySessionId } from '#shared/pty-session-id.ts'

import { log } from '../../core/log/index.ts'
import { providerOverrideSettings } from '../../core/settings/index.ts'
import { telemetryService } from '../../core/telemetry/index.ts'
import { resolveCommandPath } from '../../host/exec/index.ts'
import type { IPtySession, TerminalSize } from '../pty/index.ts'
import { trustVariables } from '../trust/index.ts'
import { buildAgentCommand, isSessionNamed, resolveProviderEnv, type AgentCommandOptions } from './agent-command.ts'
import type { AgentSupport } from './agent-support.ts'
import { pasteInitialPrompt } from './initial-prompt.ts'
import { firstRun, nextRun, runOnDemand, type AgentRun } from './respawn.ts'
import { SessionGroup, type EndedRun } from './session-group.ts'
import { parseCliPrefix } from './shell-words.ts'
import { hasTmuxSession, makeTmuxSessionName } from './tmux.ts'
import { findShellSetup, type ConversationProviderOptions, type IConversationProvider } from './types.ts'

/** Windows' exit code for a program that Ctrl+C has ended. It can be read as a negative number too. */
const WINDOWS_CTRL_C = 0xc000013a
/** The exit codes of programs that end in order, or because the person has pressed Ctrl+C. */
const IN_ORDER = [0, 130, WINDOWS_CTRL_C, WINDOWS_CTRL_C | 0]

/** One run of a conversation's agent, ready to be started. */
export interface AgentStart {
  sessionId: string
  conversation: Conversation
  providerId: string
  size: TerminalSize
  command: string
  args: string[]
  /** The person's variables for this agent. */
  providerVars?: Record<string, string>
  tmuxSessionName?: string
}

interface Run {
  conversation: Conversation
  size: TerminalSize
  agent: AgentRun
  /**
   * The run before was lost with its connection. While that is down nothing is started, since the reconnect does it.
   */
  isReturning?: boolean
  /** The person has started it after the agent had ended. */
  isOnDemand?: boolean
}

/** What the agents of a task have in common, wherever they run: how they are started, watched and brought back. */
export abstract class ConversationSessions implements IConversationProvider {
  protected readonly options: ConversationProviderOptions
  protected readonly support: AgentSupport
  readonly #group: SessionGroup<Run>
  readonly #owner: string
  /** What agents were to do that were not started, by conversation. The next start does it. */
  readonly #refused = new Map<string, AgentRun>()

  constructor(place: 'Local' | 'Ssh', options: ConversationProviderOptions, support: AgentSupport) {
    this.#owner = `${place}ConversationProvider`
    this.options = options
    this.support = support
    this.#group = new SessionGroup<Run>({
      registry: support.registry,
      tmux: options.tmux ? options.ctx : undefined,
      open: (sessionId, run, signal) => this.#open(sessionId, run, signal),
      onEnd: ended => this.#report(ended),
      onResize: size => support.lastSize.set(size),
      nextRun: ended => this.#nextRun(ended),
      runOnDemand: ({ run, info: { exitCode }, ranMs, size }) => ({
        run: { ...run, size, agent: runOnDemand(run.agent, { exitCode, ranMs }), isReturning: false, isOnDemand: true },
        name: 'The agent',
      }),
      onRespawnFailed: (sessionId, { conversation }, error) =>
        log.error(`${this.#owner}: respawn failed`, { sessionId, conversationId: conversation.id, error }),
      onKillFailed: (sessionId, error) => log.warn(`${place}AgentProvider: error killing PTY`, { sessionId, error }),
    })
  }

  /** Prepares the folder for the agent. Returns the arguments that make the agent report what it does. */
  protected abstract prepare(providerId: string): Promise<string[]>
  protected abstract spawn(start: AgentStart): Promise<IPtySession>
  /** The person's variables on the machine where the agents run. */
  protected abstract readPersonsEnv(): Promise<NodeJS.ProcessEnv>
  /** Whether the machine can start a command of this length. */
  protected readonly isPossible: AgentCommandOptions['isPossible']
  /** Whether the agents run on Windows. */
  protected readonly isWindows: boolean = false

  get survivesQuit(): boolean {
    return this.options.tmux === true
  }

  protected isConnected(): boolean {
    return true
  }

  /** Called when the host reported no exit code: the connection was lost, and may come back. */
  protected onCutOff(_conversation: Conversation, _size: TerminalSize): void {}

  async isInstalled(providerId: string): Promise<boolean> {
    const command = this.knownCommand(providerId)
    return !command || (await resolveCommandPath(command[0], this.options.ctx)) !== undefined
  }

  /** The words that start the agent. Undefined if the line before it may change where programs are looked for. */
  protected knownCommand(providerId: string): ReturnType<typeof parseCliPrefix> | undefined {
    if (findShellSetup(this.options) !== undefined) return undefined
    return parseCliPrefix(providerOverrideSettings.getItem(providerId)?.cli, providerId, this.isWindows)
  }

  async startSession(
    conversation: Conversation,
    size: TerminalSize = this.support.lastSize.get(),
    isResuming = false,
    initialPrompt?: string,
  ): Promise<void> {
    await this.#group.start(this.#sessionId(conversation.id), {
      conversation,
      size,
      agent: this.#refused.get(conversation.id) ?? firstRun(isResuming, initialPrompt),
    })
  }

  async stopSession(conversationId: string): Promise<void> {
    await this.#group.stop(this.#sessionId(conversationId))
  }

  async detachAll(): Promise<void> {
    await this.#group.detachAll()
  }

  async destroyAll(): Promise<void> {
    await this.#group.destroyAll()
  }

  #sessionId(conversationId: string): string {
    return makePtySessionId(this.options.projectId, this.options.taskId, conversationId)
  }

  async #open(sessionId: string, run: Run, signal: AbortSignal): Promise<IPtySession | undefined> {
    const { conversation, size, agent, isReturning } = run
    if (isReturning && !this.isConnected()) return undefined
    const { autoApprove, id: conversationId } = conversation
    const { providerId } = conversation
    if (!providerId) {
      throw new Error('An older version did not store which agent this conversation had. Start a new conversation.')
    }
    await this.#refuseTrap(conversation, agent)
    const reportArgs = await this.prepare(providerId)

    const providerConfig = providerOverrideSettings.getItem(providerId)
    const ownSession = this.support.ownSessions.find(conversationId)
    const { typedPrompt, isResumed, ...command } = buildAgentCommand({
      ...agent,
      ownSession,
      providerId,
      providerConfig,
      reportArgs,
      // Otherwise it would do what a stranger has written there, without asking.
      autoApprove: autoApprove && !this.options.isHeldBack?.(),
      sessionId: conversationId,
      isWindows: this.isWindows,
      isPossible: this.isPossible,
    })
    const trustVars = await trustVariables(providerId, this.options, await this.readPersonsEnv())
    const providerVars = { ...trustVars, ...resolveProviderEnv(providerConfig) }

    const { tmux, ctx } = this.options
    const tmuxSessionName = tmux ? makeTmuxSessionName(sessionId) : undefined
    /** Whether the agent is already running inside tmux. */
    const isJoined = tmuxSessionName !== undefined && (await hasTmuxSession(ctx, tmuxSessionName))
    if (signal.aborted) return undefined
    // What the person typed before that did not reach the agent.
    if (run.isOnDemand && !isJoined) this.support.states.note(conversationId, 'exited')

    const start = { sessionId, conversation, providerId, size, ...command, providerVars, tmuxSessionName }
    const session = await this.spawn(start)
    // Before anything else answers the agent: it takes the answer to its last question for the end of all answers.
    this.support.classifyOutput({
      pty: session,
      providerId,
      isResumed: isResumed && !isJoined,
      isJoined,
      ...this.#identity(conversation),
    })
    if (!isJoined) this.#noteStart(conversation, { ...agent, isResuming: isResumed })
    if (!isJoined && !isResumed && agent.isResuming && ownSession !== 'none') this.#tellOfNewSession(conversation)
    if (typedPrompt && !isJoined) pasteInitialPrompt(session, typedPrompt)
    telemetryService.capture('agent_run_started', this.#properties(conversation))
    return session
  }

  /** Claude Code asks before it runs what others have written for it. Most other agents do not. */
  async #refuseTrap({ id, providerId }: Conversation, agent: AgentRun): Promise<void> {
    this.#refused.delete(id)
    if (!providerId || providerId === 'claude' || !(await this.options.isTrap?.(providerId))) return
    this.#refused.set(id, agent)
    const name = getProvider(providerId)?.name ?? providerId
    throw new Error(
      `A stranger has put settings for agents here, with which ${name} can run programs. Press "Run" above to allow them, and try again.`,
    )
  }

  #noteStart({ id }: Conversation, { initialPrompt, isResuming }: AgentRun): void {
    const { states, ownSessions } = this.support
    if (!isResuming) ownSessions.noteBeginning(id)
    // A new process does not go on with what the last one was doing.
    states.note(id, 'cut-off')
    if (initialPrompt?.trim() && !isResuming) states.note(id, 'prompted')
  }

  #tellOfNewSession({ title, providerId }: Conversation): void {
    const name = getProvider(providerId ?? '')?.name ?? providerId
    const message = `"${title}" begins anew. ${name} can only continue its last session in a folder, and that belongs to another conversation.`
    this.support.events.emit(agentBeganAnewChannel, { message })
  }

  #noteEnd({ run, info: { exitCode, signal }, isStopped }: EndedRun<Run>): void {
    const isCutOff = isStopped || (exitCode === undefined && signal === undefined)
    // Only its terminal has ended, the agent goes on.
    if (isCutOff && this.options.tmux) return
    const isInOrder = signal === 'SIGINT' || (exitCode !== undefined && IN_ORDER.includes(exitCode))
    this.support.states.note(run.conversation.id, isCutOff ? 'cut-off' : isInOrder ? 'exited' : 'crashed')
  }

  #report(ended: EndedRun<Run>): void {
    const {
      sessionId,
      run: { conversation },
      info: { exitCode },
      isReplaced,
    } = ended
    const properties = { ...this.#properties(conversation), exit_code: exitCode ?? -1 }
    telemetryService.capture('agent_run_finished', properties)
    if (isReplaced) return
    this.#noteEnd(ended)
    this.support.events.emit(agentSessionExitedChannel, { sessionId, ...this.#identity(conversation), exitCode })
  }

  #nextRun({ run, info, ranMs, size }: EndedRun<Run>): Run | undefined {
    const isCutOff = info.exitCode === undefined && info.signal === undefined
    if (isCutOff) this.onCutOff(run.conversation, size)
    else if (this.options.tmux) return undefined

    const isNamed = isSessionNamed(providerOverrideSettings.getItem(run.conversation.providerId ?? ''))
    const agent = nextRun(run.agent, { exitCode: info.exitCode, ranMs, isNamed })
    if (!agent) {
      log.error(`${this.#owner}: respawn limit reached, giving up`, { conversationId: run.conversation.id })
      return undefined
    }
    if (!isCutOff) return { ...run, size, agent }
    return { ...run, size, agent: { ...agent, isResuming: true, initialPrompt: undefined }, isReturning: true }
  }

  #identity({ id }: Conversation) {
    const { projectId, taskId } = this.options
    return { projectId, taskId, conversationId: id }
  }

  #properties({ id, providerId }: Conversation) {
    const { projectId, taskId } = this.options
    return { provider: providerId, project_id: projectId, task_id: taskId, conversation_id: id }
  }
}
