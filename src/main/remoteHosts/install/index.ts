export { createInstaller, type Installer, type PreparedHost, uploadBundle, words } from './prepareHost'
