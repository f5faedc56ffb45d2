/** What the feed says about a newer version. */
export interface UpdateInfo {
  version: string
  releaseNotes?: string | { note?: string | null }[]
}

export interface DownloadProgress {
  bytesPerSecond: number
  /** Between 0 and 100. */
  percent: number
  transferred: number
  total: number
}

export interface UpdateState {
  status: 'idle' | 'checking' | 'available' | 'downloading' | 'downloaded' | 'installing' | 'error'
  /** False for a copy that never updates itself, such as a checkout. */
  updatesItself: boolean
  currentVersion: string
  availableVersion?: string
  updateInfo?: UpdateInfo
  /** Times are in milliseconds since 1970. */
  lastCheck?: number
  nextCheck?: number
  downloadProgress?: DownloadProgress
  error?: string
  /** The version that ran when the newer one was downloaded. */
  rollbackVersion?: string
  releaseNotes?: string
}
