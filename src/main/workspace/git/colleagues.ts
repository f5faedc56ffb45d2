/**
 * Answers whether the pull request at this address was opened by a colleague from this fork of their own. Undefined if
 * the code host does not say.
 */
type ColleagueLookup = (request: string, fork: string) => Promise<boolean | undefined>

let lookup: ColleagueLookup = async () => undefined

/** Called once by the integration of pull requests. Until then nobody is known to be a colleague. */
export function setColleagueLookup(ask: ColleagueLookup): void {
  lookup = ask
}

export const isColleaguesRequest: ColleagueLookup = (request, fork) => lookup(request, fork)
