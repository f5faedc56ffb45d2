export { PullRequestView } from './pull-request-view.tsx'
