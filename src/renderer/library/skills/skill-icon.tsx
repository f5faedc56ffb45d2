import { useState } from 'react'

import type { SkillRecord } from '#shared/skills.ts'

import { cn } from '../../core/ui/index.ts'
import { BrandLogo, getSkillLogo } from '../brand-logos/index.ts'
import { PictureTile } from '../item-list/index.ts'
import { findLogoName } from './skill-logos.ts'

/** A known logo, or the skill's own icon as a silhouette, or the first letter of its name. */
export function SkillIcon({ skill, size = 'sm' }: { skill: SkillRecord; size?: 'sm' | 'md' }) {
  const { id, source, iconUrl, displayName } = skill
  const [broken, setBroken] = useState<string>()
  const logo = getSkillLogo(findLogoName(id, source) ?? '')
  const content = () => {
    if (logo) return <BrandLogo svg={logo} className={cn(size === 'md' && 'size-6')} />
    if (!iconUrl || iconUrl === broken) return Array.from(displayName)[0]?.toUpperCase()
    return (
      <img
        src={iconUrl}
        alt=""
        loading="lazy"
        className="size-full object-contain p-1.5 brightness-0 dark:invert"
        onError={() => setBroken(iconUrl)}
      />
    )
  }
  return <PictureTile size={size}>{content()}</PictureTile>
}
