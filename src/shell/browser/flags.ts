interface FlagOptions {
  profile: string
  /** The page server's port on the loopback interface. */
  port: number
  headless: boolean
  /** Opens a port through which a test drives the window. */
  drivable: boolean
}

/** Keeps a shell-less browser quiet: no first-run pages, no background requests, no keyring questions. */
const QUIET = [
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  '--disable-default-apps',
  '--disable-search-engine-choice-screen',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-domain-reliability',
  '--disable-breakpad',
  '--no-pings',
  '--metrics-recording-only',
  // Port 9 is refused inside the browser itself. Without these two it calls its maker's hosts.
  '--component-updater=url-source=http://127.0.0.1:9/',
  '--gaia-url=http://127.0.0.1:9',
  '--password-store=basic',
  '--use-mock-keychain',
]

// The browser takes only the last flag of each kind, so each stands here once.
const DISABLED_FEATURES = [
  'NetworkTimeServiceQuerying',
  'Translate',
  'OptimizationHints',
  'MediaRouter',
  'AutofillServerCommunication',
  // It would start a process for a next page, just when ours needs the processor. There is none.
  'SpareRendererForSitePerProcess',
]

export function browserFlags({ profile, port, headless, drivable }: FlagOptions): string[] {
  const flags = [
    `--user-data-dir=${profile}`,
    '--remote-debugging-pipe',
    '--no-startup-window',
    // Makes the page an installed application with embedded views of its own.
    '--enable-features=IsolatedWebApps,IsolatedWebAppDevMode',
    `--disable-features=${DISABLED_FEATURES.join(',')}`,
    `--host-resolver-rules=MAP *.tolvan.localhost 127.0.0.1:${port}`,
    // A window behind others still shows what agents write, and keeps its timers.
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    ...QUIET,
  ]
  if (process.platform === 'linux') flags.push('--ozone-platform-hint=auto')
  if (headless) flags.push('--headless=new', '--disable-gpu')
  if (drivable) flags.push('--remote-debugging-port=0')
  // Its sandbox refuses to start for root.
  if (process.getuid?.() === 0) flags.push('--no-sandbox', '--test-type')
  return flags
}
