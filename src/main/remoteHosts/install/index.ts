export { createInstaller, type Installer, type InstallerOptions, type PreparedHost, uploadBundle } from './prepareHost'
export type { AgentInstallState } from './probeLines'
