/** The first lines of a `SKILL.md`. */
export interface SkillFrontmatter {
  name: string
  description: string
  license?: string
  compatibility?: string
  'allowed-tools'?: string
}

/** A folder with instructions for agents, either offered by a repository or present on this machine. */
export interface SkillRecord {
  /** The name of its folder. */
  id: string
  displayName: string
  description: string
  /** The id of the `SkillSource` that offers it, or "local". */
  source: string
  /** The page of its folder on GitHub. */
  sourceUrl?: string
  iconUrl?: string
  /** "#" and six hexadecimal digits. */
  brandColor?: string
  /** An example of how to use it. */
  defaultPrompt?: string
  frontmatter: SkillFrontmatter
  installed: boolean
  /** It lies in a folder of the person's agents, where only the person changes it. */
  isForeign?: boolean
  localPath?: string
  skillMdContent?: string
  /** The agents (`DetectedAgent`) and projects that it is assigned to. Missing if it was never assigned. */
  agentIds?: string[]
  projectIds?: string[]
}

/** A repository on GitHub that offers skills. */
export interface SkillSource {
  id: string
  displayName: string
  owner: string
  repo: string
  /** The folder that contains the skills. Empty if they are at the top. */
  basePath: string
  brandColor: string
  /** Comes with Tolvan and cannot be removed. */
  isDefault: boolean
}

export interface CatalogIndex {
  version: number
  /** As in `Date.toISOString`. */
  lastUpdated: string
  skills: SkillRecord[]
  /** Missing until the catalog has been refreshed for the first time. */
  sources?: SkillSource[]
  /** Which repositories did not answer, and why, by the ids of their sources. Only in the answer to a refresh. */
  failures?: Record<string, string>
}

/** An agent that can use skills. Its id differs from the one in the agent catalog. */
export interface DetectedAgent {
  id: string
  name: string
  configDir: string
  /** Whether its settings exist on this machine. */
  installed: boolean
}

export interface SkillAssignment {
  agentIds: string[]
  /** If it contains any project, only the tasks of these projects get the skill, and no agent in general. */
  projectIds: string[]
}

const KEYS = ['name', 'description', 'license', 'compatibility', 'allowed-tools'] as const

/** Reads the text of a `SKILL.md`, which may be a stranger's. Without a frontmatter the whole text is the body. */
export function parseFrontmatter(content: string): { frontmatter: SkillFrontmatter; body: string } {
  const start = /^---\r?\n/.exec(content)?.[0].length
  const end = start === undefined ? -1 : content.indexOf('\n---', start)
  if (end === -1) return { frontmatter: { name: '', description: '' }, body: content }

  const values = new Map<string, string>()
  // A value goes on in the indented lines below it.
  for (const entry of content.slice(start, end).split(/\r?\n(?=\S)/)) {
    const colon = entry.indexOf(':')
    if (colon !== -1) values.set(entry.slice(0, colon).trim(), readValue(entry.slice(colon + 1)))
  }
  const known = KEYS.filter(key => values.has(key)).map(key => [key, values.get(key)])
  return {
    frontmatter: { name: '', description: '', ...Object.fromEntries(known) },
    body: content.slice(end + '\n---'.length).replace(/^\r?\n?/, ''),
  }
}

/** Joins the lines of a text. No library for YAML, as they refuse usual descriptions, such as "Use when: …". */
function readValue(text: string): string {
  const [first = '', ...others] = text.split('\n').map(line => line.trim())
  const isBlock = others.length > 0 && /^[>|][-+\d]*$/.test(first)
  const lines = (isBlock ? others : [first, ...others]).filter(Boolean)
  return isBlock ? lines.join(' ') : unquote(lines.join(' '))
}

function unquote(value: string): string {
  const quote = value[0]
  if (!value.endsWith(quote ?? '')) return value
  const inner = value.slice(1, -1)
  if (quote === '"') return inner.replaceAll(/\\(["\\])/g, '$1')
  return quote === "'" ? inner.replaceAll("''", "'") : value
}

/** Whether a new skill can have this name. A name of 64 characters cannot end with a hyphen. */
export function isValidSkillName(name: string): boolean {
  return /^(?=.{1,64}$)(?!.{63}-$)[a-z0-9](?:-?[a-z0-9])*-?$/.test(name)
}
