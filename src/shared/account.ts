export interface AccountUser {
  userId: string
  username: string
  /** Empty when there is none. The same holds for `email`. */
  avatarUrl: string
  email: string
}

export interface AccountSession {
  /** Null while nobody is signed in. */
  user: AccountUser | null
  isSignedIn: boolean
  /** Somebody has signed in here before, and may have signed out since. */
  hasAccount: boolean
  onboardingCompleted: boolean
}

export interface OnboardingAnswers {
  role: string
  useCase: string
}

export interface Qualification {
  contactEmail: string
  whatBuilding: string
  workContext: string
  firstGoal: string
}
