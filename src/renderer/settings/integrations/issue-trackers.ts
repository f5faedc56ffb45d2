import type { IssueProviderType } from '#shared/issues.ts'

import { getIconUrl } from '../../core/images/index.ts'

interface TrackerMeta {
  displayName: string
  /** An address for an `img` element. */
  logo: string | undefined
}

/** The names and logos of all issue trackers. */
export const ISSUE_PROVIDER_META: Record<IssueProviderType, TrackerMeta> = {
  linear: { displayName: 'Linear', logo: getIconUrl('linear.png') },
  github: { displayName: 'GitHub', logo: getIconUrl('github.png') },
  jira: { displayName: 'Jira', logo: getIconUrl('jira.png') },
  gitlab: { displayName: 'GitLab', logo: getIconUrl('GitLab.svg') },
  forgejo: { displayName: 'Forgejo', logo: getIconUrl('Forgejo.svg') },
  featurebase: { displayName: 'Featurebase', logo: getIconUrl('Featurebase.svg') },
  plain: { displayName: 'Plain', logo: getIconUrl('Plain.svg') },
}
