export { PiPackageSettings } from './PiPackageSettings'
