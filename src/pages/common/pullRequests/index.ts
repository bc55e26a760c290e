export { PullRequestLinks } from './PullRequestLinks'
export { PullRequestDetails, PullRequestMark } from './PullRequestMark'
export { pullRequestEntries } from './pullRequestEntries'
