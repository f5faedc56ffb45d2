export { ProjectAvatar } from './project-avatar.tsx'
export { tagChipColor, tagDotColor } from './tag-colours.ts'
