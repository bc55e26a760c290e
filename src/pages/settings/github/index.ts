export { GithubSettings } from './GithubSettings'
