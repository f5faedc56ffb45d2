export { stripAnsi } from './strip-ansi.ts'
export { wireAgentClassifier } from './wire-agent-classifier.ts'
