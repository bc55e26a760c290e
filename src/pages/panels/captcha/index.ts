export { CaptchaHost } from './CaptchaHost'
export { requestLoginCode } from './requestLoginCode'
