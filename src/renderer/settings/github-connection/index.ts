export { GithubContextProvider, useGithubContext, type GithubContext } from './github-context.tsx'
