function byName(files: Record<string, string>): Map<string, string> {
  return new Map(Object.entries(files).map(([path, svg]) => [path.replace(/^.*\/|\.svg$/g, ''), svg]))
}

const mcpLogos = byName(
  import.meta.glob<string>('./mcp-logos/*.svg', { eager: true, query: '?raw', import: 'default' }),
)
const skillLogos = byName(
  import.meta.glob<string>('./skill-logos/*.svg', { eager: true, query: '?raw', import: 'default' }),
)

/** Returns the logo of an MCP server as SVG text. The name may contain more than the service, such as "my-linear". */
export function findMcpLogo(name: string): string | undefined {
  return mcpLogos.get(name) ?? [...mcpLogos].find(([key]) => name.includes(key))?.[1]
}

/** Returns a logo for skills as SVG text. They share those of the MCP servers. */
export function getSkillLogo(name: string): string | undefined {
  return mcpLogos.get(name) ?? skillLogos.get(name)
}
