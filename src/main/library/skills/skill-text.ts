/** The text of a new `SKILL.md`. `parseFrontmatter` reads it back. */
export function generateSkillMd(name: string, description: string, body = ''): string {
  const text = body.trim() || `# ${name}\n\n${description}\n`
  return `---\nname: ${quote(name)}\ndescription: ${quote(description)}\n---\n\n${text}\n`
}

/** Each value has to stay on its line. */
function quote(value: string): string {
  const line = value.replaceAll(/[\p{Cc}\u2028\u2029]+/gu, ' ')
  return `"${line.replaceAll(/["\\]/g, String.raw`\$&`)}"`
}
