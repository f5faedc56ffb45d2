type TokenHandler = (token: string) => unknown

/** Passes on the token of a provider, such as GitHub, with which the person has signed in to the account. */
class ProviderTokenRegistry {
  readonly #handlers = new Map<string, TokenHandler>()

  register(provider: string, handler: TokenHandler): void {
    this.#handlers.set(provider, handler)
  }

  async dispatch(provider: string, token: string): Promise<void> {
    await this.#handlers.get(provider)?.(token)
  }
}

export const providerTokenRegistry = new ProviderTokenRegistry()
