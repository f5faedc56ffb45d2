import { makeAutoObservable, observable, onBecomeObserved, runInAction } from 'mobx'

import type { Conversation, CreateConversationParams } from '#shared/conversations.ts'
import { agentHeldBackChannel, conversationCreatedChannel } from '#shared/events.ts'

import { log } from '../../core/log/index.ts'
import { events, rpc } from '../../core/rpc/index.ts'
import { toastFailure } from '../../core/toast/index.ts'
import { ConversationStore } from './conversation-store.ts'

type Titled = Pick<Conversation, 'providerId' | 'title'>

/** The agents of a live task. */
export class ConversationManagerStore {
  readonly projectId: string
  readonly taskId: string
  readonly conversations = observable.map<string, ConversationStore>({}, { deep: false })
  /** While false, a conversation that is not in the list may exist. */
  isLoaded = false
  /** Conversations that are being created, by id. Their tabs may already be open. */
  readonly creating = new Map<string, Titled>()
  #loading: Promise<void> | undefined
  #onRemoteConversationCreated: ((conversationId: string) => void) | undefined
  #isDisposed = false
  readonly #stopListening: () => void

  /** Without `conversations`, the list is loaded when it is first observed. */
  constructor(projectId: string, taskId: string, conversations: Conversation[] = []) {
    this.projectId = projectId
    this.taskId = taskId
    makeAutoObservable(this, { projectId: false, taskId: false, conversations: false })
    if (conversations.length > 0) {
      this.#add(conversations)
      this.#loading = Promise.resolve()
    }
    onBecomeObserved(this.conversations, () => queueMicrotask(() => void this.load().catch(() => {})))
    const listening = [
      events.on(conversationCreatedChannel, ({ conversation }) => {
        // It may be in the list already, since that can load while the agent is still starting.
        if (conversation.taskId === this.taskId) this.receive(conversation)
      }),
      events.on(agentHeldBackChannel, ({ conversationId }) => {
        const session = this.conversations.get(conversationId)?.session
        // It still shows the terminal in which the agent has ended.
        if (session?.status === 'ready') session.rest()
      }),
    ]
    this.#stopListening = () => listening.forEach(stop => stop())
  }

  /** All titles in use, also those of conversations that are being created. */
  get titles(): Titled[] {
    return [...[...this.conversations.values()].map(({ data }) => data), ...this.creating.values()]
  }

  /** Loads the list once. After a failure, the next call tries again. */
  load(): Promise<void> {
    this.#loading ??= rpc.conversations.getConversationsForTask(this.projectId, this.taskId).then(
      list => this.#add(list),
      (error: unknown) => {
        this.#loading = undefined
        throw error
      },
    )
    return this.#loading
  }

  /** Resolves when the agent is running. If it can't start, the conversation is removed and an error is shown. */
  async createConversation(params: CreateConversationParams): Promise<Conversation> {
    const { projectId, taskId } = this
    const { id = crypto.randomUUID() } = params
    const { provider: providerId, title } = params
    runInAction(() => this.creating.set(id, { providerId, title }))
    try {
      const data = await rpc.conversations.createConversation({ ...params, id })
      // Both changes in one action, because a tab is closed when its conversation is neither in the list nor being
      // created.
      runInAction(() => {
        this.#add([data], false)
        this.creating.delete(id)
      })
      this.conversations.get(id)?.connect()
      return data
    } catch (error) {
      toastFailure('Failed to start the agent', error)
      runInAction(() => this.creating.delete(id))
      rpc.conversations.deleteConversation(projectId, taskId, id).catch((cause: unknown) => {
        log.warn('Failed to remove a conversation that could not be started:', cause)
      })
      throw error
    }
  }

  async deleteConversation(conversationId: string): Promise<void> {
    const store = this.conversations.get(conversationId)
    if (!store) return
    this.conversations.delete(conversationId)
    try {
      await rpc.conversations.deleteConversation(this.projectId, this.taskId, conversationId)
      store.dispose()
    } catch (error) {
      runInAction(() => this.conversations.set(conversationId, store))
      toastFailure('Failed to delete the conversation', error)
      throw error
    }
  }

  async renameConversation(conversationId: string, name: string): Promise<void> {
    const data = this.conversations.get(conversationId)?.data
    if (!data) return
    const { title } = data
    data.title = name
    try {
      await rpc.conversations.renameConversation(conversationId, name)
    } catch (error) {
      runInAction(() => {
        data.title = title
      })
      toastFailure('Failed to rename the conversation', error)
      throw error
    }
  }

  /** Records that the person has just used the conversation. */
  async touchConversation(conversationId: string): Promise<void> {
    const data = this.conversations.get(conversationId)?.data
    if (!data) return
    data.lastInteractedAt = new Date().toISOString()
    await rpc.conversations.touchConversation(conversationId, data.lastInteractedAt)
  }

  /** Connects to the terminals of agents that run already. Those inside tmux report nothing before that. */
  async connect(conversationIds: string[]): Promise<void> {
    await this.load()
    for (const id of conversationIds) this.conversations.get(id)?.connect()
  }

  /** Ends the agents of automations' runs that have not been in use after `since`. They resume at the next look. */
  async restRuns(since: number): Promise<void> {
    const runs = [...this.conversations.values()].filter(
      ({ data, session }) => data.automationId !== null && session.status === 'ready',
    )
    if (runs.length === 0) return
    const ids = runs.map(({ data }) => data.id)
    const rested = await rpc.conversations.restConversations(ids, since)
    for (const { data, session } of runs) if (rested.includes(data.id)) session.rest()
  }

  /** Connects to an agent that the main process has started by itself. */
  receive(conversation: Conversation): void {
    this.#add([conversation], false)
    this.conversations.get(conversation.id)?.connect()
    this.#onRemoteConversationCreated?.(conversation.id)
  }

  /** Calls back for each conversation that the main process has created by itself. */
  setOnRemoteConversationCreated(callback: (conversationId: string) => void): void {
    this.#onRemoteConversationCreated = callback
  }

  /** Does not stop the agents. */
  dispose(): void {
    this.#isDisposed = true
    this.#stopListening()
    for (const store of this.conversations.values()) store.dispose()
  }

  #add(list: Conversation[], isComplete = true): void {
    if (this.#isDisposed) return
    runInAction(() => {
      for (const data of list) {
        if (!this.conversations.has(data.id)) this.conversations.set(data.id, new ConversationStore(data))
      }
      if (isComplete) this.isLoaded = true
    })
  }
}
