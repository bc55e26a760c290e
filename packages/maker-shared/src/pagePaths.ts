/** Where somebody who uses the app already signs in. Who is signed out finds the same page in place of the app. */
export const SIGN_IN_PATH = '/sign-in'
