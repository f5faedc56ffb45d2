interface FlagOptions {
  profile: string
  /** The page server's port on the loopback interface. */
  port: number
  headless: boolean
  /** Opens a port through which tests drive the window. */
  drivable: boolean
}

/** Keeps the browser quiet: no first-run pages, no background requests, no questions about the keyring. */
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
  // The browser itself refuses port 9. Without these two flags it contacts its maker's servers.
  '--component-updater=url-source=http://127.0.0.1:9/',
  '--gaia-url=http://127.0.0.1:9',
  '--password-store=basic',
  '--use-mock-keychain',
]

// Only the last `--disable-features` flag counts, so all features are listed here.
const DISABLED_FEATURES = [
  'NetworkTimeServiceQuerying',
  'Translate',
  'OptimizationHints',
  'MediaRouter',
  'AutofillServerCommunication',
  // It would start a spare process for the next page just when ours needs the processor, and there is no next page.
  'SpareRendererForSitePerProcess',
]

export function browserFlags({ profile, port, headless, drivable }: FlagOptions): string[] {
  const flags = [
    `--user-data-dir=${profile}`,
    '--remote-debugging-pipe',
    '--no-startup-window',
    // Allows the page to run as an installed application with embedded browser views.
    '--enable-features=IsolatedWebApps,IsolatedWebAppDevMode',
    `--disable-features=${DISABLED_FEATURES.join(',')}`,
    `--host-resolver-rules=MAP *.tolvan.localhost 127.0.0.1:${port}`,
    // A window behind others still has to show what agents write, and a minimised one has to read it. Programs whose
    // output is not read have to wait.
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    '--disable-background-timer-throttling',
    ...QUIET,
  ]
  if (process.platform === 'linux') flags.push('--ozone-platform-hint=auto')
  // Started by an administrator, the browser would start again without those rights, and leave our pipe behind.
  if (process.platform === 'win32') flags.push('--do-not-de-elevate')
  if (headless) flags.push('--headless=new', '--disable-gpu')
  if (drivable) flags.push('--remote-debugging-port=0')
  // The browser's sandbox refuses to start as root.
  if (process.getuid?.() === 0) flags.push('--no-sandbox', '--test-type')
  return flags
}
