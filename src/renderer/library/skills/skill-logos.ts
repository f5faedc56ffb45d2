/** The ids of known skills, by the name of their logo. */
const SKILLS_BY_LOGO: Record<string, string> = {
  anthropic:
    'frontend-design webapp-testing web-artifacts-builder mcp-builder algorithmic-art canvas-design theme-factory brand-guidelines doc-coauthoring internal-comms',
  bun: 'elysiajs',
  cloudflare: 'cloudflare-deploy cloudflare durable-objects wrangler',
  figma: 'figma figma-implement-design',
  github: 'gh-address-comments gh-fix-ci yeet gh-issue-fix-flow',
  jupyter: 'jupyter-notebook',
  linear: 'linear',
  mysql: 'mysql',
  netlify: 'netlify-deploy netlify',
  notion:
    'notion-knowledge-capture notion-meeting-intelligence notion-research-documentation notion-spec-to-implementation notion',
  openai: 'openai-docs sora imagegen skill-creator skill-installer',
  playwright: 'playwright',
  postgresql: 'postgres',
  react: 'react-doctor react-email',
  render: 'render-deploy',
  resend: 'resend resend-design-skills resend-brand',
  sentry: 'sentry',
  shadcn: 'shadcn',
  slack: 'slack',
  stripe: 'stripe',
  vercel: 'vercel-deploy ai-sdk vercel-react-best-practices',
}

const LOGO_BY_SKILL = new Map(
  Object.entries(SKILLS_BY_LOGO).flatMap(([logo, ids]) => ids.split(' ').map(id => [id, logo] as const)),
)

/** For all other skills. The first rule that matches the id applies. */
const RULES: [RegExp, string][] = [
  [/^swiftui[-_]|^swift-concurrency-expert$/, 'swift'],
  [/\b(ios|xcode)\b/, 'xcode'],
  [/\b(macos|app-store|appstore)\b/, 'apple'],
  [/^gh-|github/, 'github'],
  [/cloudflare|worker/, 'cloudflare'],
  [/vercel|next-?js/, 'vercel'],
  [/^react[-:]/, 'react'],
  [/notion/, 'notion'],
  [/figma/, 'figma'],
  [/sentry/, 'sentry'],
  [/linear/, 'linear'],
  [/stripe/, 'stripe'],
  [/resend/, 'resend'],
  [/postgres/, 'postgresql'],
  [/mysql/, 'mysql'],
  [/playwright/, 'playwright'],
]

/** Returns the name of the logo of what a skill is about, or else of its source. There may be no such logo. */
export function findLogoName(id: string, source: string): string | undefined {
  const known = LOGO_BY_SKILL.get(id) ?? RULES.find(([rule]) => rule.test(id))?.[1]
  return known ?? (source === 'openai' || source === 'anthropic' ? source : undefined)
}
