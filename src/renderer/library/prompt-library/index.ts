export { PromptLibraryView } from './prompt-library-view.tsx'
export { usePromptLibrary } from './use-prompt-library.ts'
