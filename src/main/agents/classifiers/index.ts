export { stripAnsi } from './strip-ansi.ts'
export { type ClassifiedSession, wireAgentClassifier } from './wire-agent-classifier.ts'
