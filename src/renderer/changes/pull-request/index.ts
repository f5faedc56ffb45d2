export { PullRequestsSection } from './pull-requests-section.tsx'
