/*
 * Holds a fixed list of skills from two GitHub repositories, so that a catalog exists without any
 * request. The rows are short: toSkill turns them into full records when bundledCatalog is called,
 * and adds the source, the addresses and the colour that the rows of one list share. The catalog
 * code falls back on the result when its stored file cannot be read. bundledCommitOf searches the
 * two OpenAI lists again, to tell the downloader whether a skill can also be fetched from a fixed
 * commit. The lists are only read here, and no other state is kept.
 */
import type { CatalogIndex, SkillRecord } from '#shared/skills.ts'

import { fileAddress, gitHubPage } from './github-files.ts'

/**
 * The part of a record that differs from skill to skill; toSkill derives or adds the rest. A row
 * may leave out defaultPrompt, as the one of skill-installer does, and its record then has none
 * either.
 */
interface Row extends Pick<SkillRecord, 'id' | 'displayName' | 'description' | 'defaultPrompt'> {
  /** The name of a picture that the skill contains. */
  icon?: string
}

/**
 * Skills in the folder skills/.curated of OpenAI's repository. An id must be the exact name of the
 * skill's folder there, because toSkill builds the path from it. It is also the key by which
 * withInstalled finds the installed copy, so a changed id breaks both the download and that match,
 * while displayName can change freely. A new row also makes bundledCommitOf answer with the fixed
 * commit, so the folder must exist in that commit. Icons are looked up in the skill's own folder:
 * both Figma rows name the same file but get different addresses.
 */
const CURATED: Row[] = [
  {
    id: 'cloudflare-deploy',
    displayName: 'Cloudflare Deploy',
    description: 'Deploy Workers, Pages, and platform services on Cloudflare',
    icon: 'cloudflare-small.svg',
    defaultPrompt: 'Deploy this app to Cloudflare (Workers or Pages) and return URL, config, and required env vars.',
  },
  {
    id: 'develop-web-game',
    displayName: 'Develop Web Game',
    description: 'Build a browser game and play-test it as you go',
    icon: 'game-small.svg',
    defaultPrompt: 'Make a small browser game here and test each change by playing it in a real browser.',
  },
  {
    id: 'doc',
    displayName: 'Word Docs',
    description: 'Write and revise Word documents',
    icon: 'doc-small.svg',
    defaultPrompt: 'Revise this Word document and tell me briefly what you changed.',
  },
  {
    id: 'figma',
    displayName: 'Figma',
    description: 'Read Figma designs to guide interface work',
    icon: 'figma-small.svg',
    defaultPrompt: 'Look at this Figma frame and explain how its layout should be built in our code.',
  },
  {
    id: 'figma-implement-design',
    displayName: 'Figma Implement Design',
    description: 'Build a Figma design in your codebase',
    icon: 'figma-small.svg',
    defaultPrompt: 'Build this Figma screen with our existing components and match its spacing and states.',
  },
  {
    id: 'gh-address-comments',
    displayName: 'GitHub Address Comments',
    description: 'Work through the review comments on a pull request',
    icon: 'github-small.svg',
    defaultPrompt: 'Go through the open review comments on this pull request and fix what they ask for.',
  },
  {
    id: 'gh-fix-ci',
    displayName: 'GitHub Fix CI',
    description: 'Find out why GitHub Actions checks fail',
    icon: 'github-small.svg',
    defaultPrompt: 'Find out why the checks of this pull request fail and suggest the smallest fix.',
  },
  {
    id: 'imagegen',
    displayName: 'Image Gen',
    description: 'Create and edit pictures with OpenAI models',
    icon: 'imagegen-small.svg',
    defaultPrompt: 'Create a header picture for this page and show me the prompt you used.',
  },
  {
    id: 'jupyter-notebook',
    displayName: 'Jupyter Notebooks',
    description: 'Write clear notebooks for experiments and lessons',
    icon: 'jupyter-small.svg',
    defaultPrompt: 'Write a notebook that explores this data set step by step.',
  },
  {
    id: 'linear',
    displayName: 'Linear',
    description: 'Read and update Linear issues',
    icon: 'linear-small.svg',
    defaultPrompt: 'Show my open Linear issues and update the one that this branch solves.',
  },
  {
    id: 'netlify-deploy',
    displayName: 'Netlify Deploy',
    description: 'Publish a web project on Netlify',
    icon: 'netlify-small.svg',
    defaultPrompt: 'Publish this site on Netlify and give me the preview address.',
  },
  {
    id: 'notion-knowledge-capture',
    displayName: 'Notion Knowledge Capture',
    description: 'Turn a conversation into tidy Notion pages',
    icon: 'notion-small.svg',
    defaultPrompt: 'Save the decisions of this conversation as a Notion page with owners and next steps.',
  },
  {
    id: 'notion-meeting-intelligence',
    displayName: 'Notion Meeting Intelligence',
    description: 'Prepare meetings from what Notion knows',
    icon: 'notion-small.svg',
    defaultPrompt: 'Prepare an agenda for our next planning meeting from the notes in Notion.',
  },
  {
    id: 'notion-research-documentation',
    displayName: 'Notion Research & Documentation',
    description: 'Gather facts from Notion into a short report',
    icon: 'notion-small.svg',
    defaultPrompt: 'Collect what our Notion pages say about this topic and write a one-page summary with links.',
  },
  {
    id: 'notion-spec-to-implementation',
    displayName: 'Notion Spec to Implementation',
    description: 'Break a Notion spec into tasks and track them',
    icon: 'notion-small.svg',
    defaultPrompt: 'Split this Notion spec into tasks in the order in which we should build them.',
  },
  {
    id: 'openai-docs',
    displayName: 'OpenAI Docs',
    description: 'Answer questions from the official OpenAI docs',
    icon: 'openai-small.svg',
    defaultPrompt: 'Check the official OpenAI docs for how to stream a response, and cite the page.',
  },
  {
    id: 'pdf',
    displayName: 'PDF Skill',
    description: 'Create, edit, and review PDFs',
    icon: 'pdf.png',
    defaultPrompt: 'Create, edit, or review this PDF and summarize the key output or changes.',
  },
  {
    id: 'playwright',
    displayName: 'Playwright CLI Skill',
    description: 'Drive a real browser from the command line',
    icon: 'playwright-small.svg',
    defaultPrompt: 'Open our sign-up page in a browser, fill in the form and report what happens.',
  },
  {
    id: 'render-deploy',
    displayName: 'Render Deploy',
    description: 'Put an application online with Render',
    icon: 'render-small.svg',
    defaultPrompt: 'Set this service up on Render and list the environment variables it needs.',
  },
  {
    id: 'screenshot',
    displayName: 'Screenshot Capture',
    description: 'Take pictures of the screen or a window',
    icon: 'screenshot-small.svg',
    defaultPrompt: 'Take a screenshot of the app window and save it in the docs folder.',
  },
  {
    id: 'security-best-practices',
    displayName: 'Security Best Practices',
    description: 'Check code against safe defaults',
    defaultPrompt: 'Check this project for unsafe habits and propose safer defaults.',
  },
  {
    id: 'security-ownership-map',
    displayName: 'Security Ownership Map',
    description: 'Show who knows the sensitive parts of the code',
    defaultPrompt: 'Show which sensitive files only one person has ever worked on.',
  },
  {
    id: 'security-threat-model',
    displayName: 'Security Threat Model',
    description: 'List how a project could be attacked',
    defaultPrompt: 'List the likeliest ways to attack this service and how to prevent each.',
  },
  {
    id: 'sentry',
    displayName: 'Sentry (Read-only Observability)',
    description: 'Look into Sentry errors without changing anything',
    icon: 'sentry-small.svg',
    defaultPrompt: 'Find the most frequent Sentry error of this week and explain its likely cause.',
  },
  {
    id: 'sora',
    displayName: 'Sora Video Generation Skill',
    description: 'Create short videos with Sora',
    icon: 'sora-small.svg',
    defaultPrompt: 'Make a ten-second video of a paper boat on a lake, then try a calmer version.',
  },
  {
    id: 'speech',
    displayName: 'Speech Generation Skill',
    description: 'Turn text into spoken audio',
    icon: 'speech-small.svg',
    defaultPrompt: 'Read this article aloud in a calm voice and save it as an audio file.',
  },
  {
    id: 'spreadsheet',
    displayName: 'Spreadsheet Skill (Create, Edit, Analyze, Visualize)',
    description: 'Build, edit and chart spreadsheets',
    icon: 'spreadsheet-small.svg',
    defaultPrompt: 'Make a spreadsheet of these expenses with monthly totals and a chart.',
  },
  {
    id: 'transcribe',
    displayName: 'Audio Transcribe',
    description: 'Turn recordings into text, with speakers if wanted',
    icon: 'transcribe-small.svg',
    defaultPrompt: 'Write down this interview and mark who is speaking.',
  },
  {
    id: 'vercel-deploy',
    displayName: 'Vercel Deploy',
    description: 'Put a project online with Vercel',
    icon: 'vercel-small.svg',
    defaultPrompt: 'Deploy this project to Vercel and send me the link.',
  },
  {
    id: 'yeet',
    displayName: 'Yeet',
    description: 'Commit, push and open a pull request in one go',
    icon: 'yeet-small.svg',
    defaultPrompt: 'Commit my changes with a fitting message and open a pull request.',
  },
]

/**
 * Skills in skills/.system of the same repository. They need a list of their own because the
 * folder is given for a whole list and not for a row. bundledCommitOf searches this list too, so
 * the rule about the fixed commit also holds for these rows.
 */
const SYSTEM: Row[] = [
  {
    id: 'skill-creator',
    displayName: 'Skill Creator',
    description: 'Write a new skill or improve one',
    defaultPrompt: 'Write a skill that explains how we add a new component in this project.',
  },
  {
    id: 'skill-installer',
    displayName: 'Skill Installer',
    description: 'Install curated skills from openai/skills or other repos',
    icon: 'skill-installer-small.svg',
  },
]

/**
 * Skills of Anthropic's repository, where the folders lie directly in skills. No row has an icon,
 * so these records get no iconUrl. The id pdf also occurs in CURATED, so an id alone does not tell
 * which repository a skill comes from; that takes the id and the source together. The ids doc and
 * docx differ, so both of these stay in the catalog.
 */
const ANTHROPIC: Row[] = [
  {
    id: 'pdf',
    displayName: 'PDF',
    description: 'Read, create, merge, split, and process PDF files',
    defaultPrompt: 'Help me work with this PDF file',
  },
  {
    id: 'docx',
    displayName: 'DOCX',
    description: 'Create and edit Word documents, tracked changes included',
    defaultPrompt: 'Turn these notes into a Word report with headings and a table of contents.',
  },
  {
    id: 'xlsx',
    displayName: 'XLSX',
    description: 'Create, clean up and calculate spreadsheets',
    defaultPrompt: 'Clean up this spreadsheet and add a column with the yearly growth.',
  },
  {
    id: 'pptx',
    displayName: 'PPTX',
    description: 'Create and change slide decks',
    defaultPrompt: 'Make a five-slide presentation from this document.',
  },
  {
    id: 'mcp-builder',
    displayName: 'MCP Builder',
    description: 'Build an MCP server for an outside service',
    defaultPrompt: 'Help me build an MCP server for our internal booking API.',
  },
  {
    id: 'frontend-design',
    displayName: 'Frontend Design',
    description: 'Design interfaces with a look of their own',
    defaultPrompt: 'Design a landing page for this product that does not look like a template.',
  },
  {
    id: 'webapp-testing',
    displayName: 'Webapp Testing',
    description: 'Test a local web app in a real browser',
    defaultPrompt: 'Test the login of my local web app and show me a screenshot of every problem.',
  },
  {
    id: 'web-artifacts-builder',
    displayName: 'Web Artifacts Builder',
    description: 'Build rich, self-contained web pages with React',
    defaultPrompt: 'Build a one-page budget planner with charts and several views.',
  },
  {
    id: 'algorithmic-art',
    displayName: 'Algorithmic Art',
    description: 'Make generative art with code',
    defaultPrompt: 'Make a generative picture of drifting particles with sliders to change it.',
  },
  {
    id: 'canvas-design',
    displayName: 'Canvas Design',
    description: 'Design posters and other still images',
    defaultPrompt: 'Design a poster for our summer concert as a PDF.',
  },
  {
    id: 'theme-factory',
    displayName: 'Theme Factory',
    description: 'Give slides, documents and pages a matching theme',
    defaultPrompt: 'Give this slide deck a calm theme with matching colours and fonts.',
  },
  {
    id: 'brand-guidelines',
    displayName: 'Brand Guidelines',
    description: "Apply Anthropic's brand colours and fonts",
    defaultPrompt: "Restyle this page with Anthropic's brand colours and fonts.",
  },
  {
    id: 'doc-coauthoring',
    displayName: 'Doc Coauthoring',
    description: 'Write a document together, step by step',
    defaultPrompt: 'Help me write a design proposal, one section at a time.',
  },
  {
    id: 'internal-comms',
    displayName: 'Internal Comms',
    description: 'Write updates and announcements for colleagues',
    defaultPrompt: "Write this week's status update for my team from these notes.",
  },
]

/** What the repositories offered when this list was made. It is shown until the person refreshes the catalog. */
export function bundledCatalog(): CatalogIndex {
  // The source is the id by which a refresh finds the skills of a repository again when it does
  // not answer. The owner is the account name in the addresses. Both happen to be the same word
  // here.
  const openAi = { source: 'openai', owner: 'openai', brandColor: '#10a37f' }
  // Here the two differ: the account is called anthropics, the source anthropic. With the values
  // swapped, the addresses would lead to another account and the records would carry another
  // source.
  const anthropic = { source: 'anthropic', owner: 'anthropics', brandColor: '#d4a574' }
  // The order decides which skill wins when an id occurs twice, since firstOfEachId keeps the
  // earliest. These are 30 + 2 + 14 = 46 records with pdf among them twice; withInstalled goes on
  // with 45, and OpenAI's pdf is the one that stays.
  const skills = [
    ...CURATED.map(row => toSkill(row, { ...openAi, folder: 'skills/.curated' })),
    ...SYSTEM.map(row => toSkill(row, { ...openAi, folder: 'skills/.system' })),
    ...ANTHROPIC.map(row => toSkill(row, { ...anthropic, folder: 'skills' })),
  ]
  // This object does not pass through catalogSchema, so nothing compares its version with
  // CATALOG_VERSION at run time; the two numbers have to be kept equal by hand. The time is fixed
  // as well, whereas a successful refresh puts in the current one. The sources are left out, which
  // the schema also permits for a stored file.
  return { version: 2, lastUpdated: '2026-02-07T00:00:00Z', skills }
}

/** The commit of OpenAI's repository that still has all skills of the list. Anthropic's has removed none. */
const OPENAI_COMMIT = 'ea6b206c683087da5b503f5ac9d7202b326ac6bb'

/**
 * Gives the downloader a second place to look. inRepository tries the branch in the skill's
 * address first and turns to this commit only after a NotFoundError; if the answer is undefined,
 * that error goes on to the caller. Only id and source are compared, so a record from a refreshed
 * catalog gets the commit too, provided that its id is in the lists.
 */
export function bundledCommitOf({ id, source }: SkillRecord): string | undefined {
  // The id is not enough: pdf with the source openai gives the commit, but pdf with the source
  // anthropic must give undefined, because the commit does not belong to that repository. For the
  // same reason ANTHROPIC is not searched.
  return source === 'openai' && [...CURATED, ...SYSTEM].some(row => row.id === id) ? OPENAI_COMMIT : undefined
}

/**
 * Takes the icon out of the row first, so that spreading the rest does not put a bare file name
 * into the record. The second parameter holds what is the same for a whole list.
 */
function toSkill(
  { icon, ...row }: Row,
  { source, owner, folder, brandColor }: { source: string; owner: string; folder: string; brandColor: string },
): SkillRecord {
  // The page and the icon address both start from this path, for example skills/.curated/figma.
  // fileAddress encodes it, but sourceUrl takes it as it is, so ids and folders should consist of
  // characters that need no encoding, as the present ones do.
  const place = { owner, repo: 'skills', path: `${folder}/${row.id}` }
  // inRepository later splits sourceUrl at its slashes to get owner, repository, branch and
  // folder, so the order of these parts must stay. Without an icon the spread adds nothing, and
  // the key iconUrl is missing rather than undefined. With one, the address names no ref and
  // fileAddress uses HEAD: for figma it ends in
  // openai/skills/HEAD/skills/.curated/figma/assets/figma-small.svg. The value of installed is
  // only a start, which withInstalled replaces for an installed copy from the same source.
  return {
    ...row,
    source,
    sourceUrl: `${gitHubPage()}/${owner}/skills/tree/main/${place.path}`,
    ...(icon && { iconUrl: fileAddress(place, `assets/${icon}`) }),
    brandColor,
    frontmatter: { name: row.id, description: row.description },
    installed: false,
  }
}
