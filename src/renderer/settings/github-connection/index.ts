export { GithubContextProvider, useGithubContext } from './github-context.tsx'
