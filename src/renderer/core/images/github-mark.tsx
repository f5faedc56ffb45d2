import github from './logos/github.svg?raw'
import { createMark } from './mark.tsx'

// In a module of its own, because the home screen needs it at once and all other pictures can load later.
export const GitHubMark = createMark(github)
