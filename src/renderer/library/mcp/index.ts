export { McpView } from './mcp-view.tsx'
