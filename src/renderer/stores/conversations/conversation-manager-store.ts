import { makeAutoObservable, runInAction } from 'mobx'

import type { Conversation, CreateConversationParams } from '#shared/conversations.ts'
import { conversationCreatedChannel } from '#shared/events.ts'

import { events, rpc } from '../../core/rpc/index.ts'
import { ConversationStore, type ConversationStatus } from './conversation-store.ts'

/** The agents of a task. */
export class ConversationManagerStore {
  readonly projectId: string
  readonly taskId: string
  readonly conversations = new Map<string, ConversationStore>()
  /** Conversations that are being created, by their id. Their tabs are open already. */
  readonly creating = new Set<string>()
  #onRemoteConversationCreated: ((conversationId: string) => void) | undefined
  readonly #stopListening: () => void

  constructor(projectId: string, taskId: string, conversations: Conversation[] = []) {
    this.projectId = projectId
    this.taskId = taskId
    for (const conversation of conversations) {
      this.conversations.set(conversation.id, new ConversationStore(conversation))
    }
    makeAutoObservable(this, { projectId: false, taskId: false })
    this.#stopListening = events.on(conversationCreatedChannel, ({ conversation }) => this.#adopt(conversation))
  }

  /** The one thing to say of all agents together. */
  get taskStatus(): Exclude<ConversationStatus, 'idle'> | null {
    const statuses = new Set([...this.conversations.values()].map(({ indicatorStatus }) => indicatorStatus))
    return (['awaiting-input', 'working', 'error', 'completed'] as const).find(status => statuses.has(status)) ?? null
  }

  async load(): Promise<void> {
    const list = await rpc.conversations.getConversationsForTask(this.projectId, this.taskId)
    runInAction(() => {
      for (const data of list) {
        if (!this.conversations.has(data.id)) this.conversations.set(data.id, new ConversationStore(data))
      }
    })
  }

  /** The caller makes the id, so that it can open the tab at once. */
  async createConversation(params: CreateConversationParams & { id: string }): Promise<Conversation> {
    const data = await rpc.conversations.createConversation(params)
    this.#add(data)
    return data
  }

  async deleteConversation(conversationId: string): Promise<void> {
    await rpc.conversations.deleteConversation(this.projectId, this.taskId, conversationId)
  }

  async renameConversation(conversationId: string, name: string): Promise<void> {
    await rpc.conversations.renameConversation(conversationId, name)
  }

  async touchConversation(conversationId: string): Promise<void> {
    await rpc.conversations.touchConversation(conversationId, new Date().toISOString())
  }

  async markConversationWorking(conversationId: string): Promise<void> {
    await this.load()
    this.conversations.get(conversationId)?.setWorking()
  }

  /** Called with each conversation that somebody else has started in this task. */
  setOnRemoteConversationCreated(callback: (conversationId: string) => void): void {
    this.#onRemoteConversationCreated = callback
  }

  dispose(): void {
    this.#stopListening()
    for (const store of this.conversations.values()) store.dispose()
  }

  #add(data: Conversation): void {
    const store = new ConversationStore(data)
    runInAction(() => this.conversations.set(data.id, store))
    void store.session.connect()
  }

  #adopt(data: Conversation): void {
    if (data.taskId !== this.taskId || this.conversations.has(data.id)) return
    this.#add(data)
    this.#onRemoteConversationCreated?.(data.id)
  }
}
