/*
 * Draws the marks for the sign-in buttons as inline SVGs and finds them by provider.
 */
import type { SignInProvider } from '../../../shared/records/account'

/** The letter is a ring of four colours, open at the upper right, with a bar into its middle. */
function GoogleLogo() {
  // Each arc starts where the last one ended, on a circle around 12,12. The blue one stops at
  // 20.8,12 and `H12` draws the bar.
  return (
    <svg width={16} height={16} viewBox="0 0 24 24" fill="none" strokeWidth={4.4} aria-hidden="true">
      <path stroke="#ea4335" d="M18.2 5.8A8.8 8.8 0 0 0 4.38 7.6" />
      <path stroke="#fbbc05" d="M4.38 7.6a8.8 8.8 0 0 0 0 8.8" />
      <path stroke="#34a853" d="M4.38 16.4a8.8 8.8 0 0 0 13.28 2.34" />
      <path stroke="#4285f4" d="M17.66 18.74A8.8 8.8 0 0 0 20.8 12H12" />
    </svg>
  )
}

function AppleLogo() {
  return (
    <svg width={16} height={16} viewBox="0 0 24 24" fill="currentColor" aria-hidden="true">
      <path d="M16.1 1.2c.15 1.4-.4 2.65-1.2 3.6-.85 1-2.1 1.65-3.3 1.55-.15-1.35.5-2.7 1.2-3.5.85-1 2.2-1.6 3.3-1.65Z" />
      <path d="M16.2 6.9c-1.75 0-2.7 1-4.05 1S9.7 6.95 8.2 6.95c-2.8 0-5.5 2.35-5.5 6.65 0 4.5 3.15 9.2 5.6 9.2 1.35 0 2.05-.9 3.85-.9 1.75 0 2.3.9 3.75.9 1.9 0 3.9-2.85 4.8-5.6-1.95-.8-3.2-2.35-3.2-4.35 0-1.8.95-3.15 2.5-4.1-1-1.25-2.3-1.85-3.8-1.85Z" />
    </svg>
  )
}

/**
 * A `Record` over `SignInProvider`: a new provider doesn't compile until it has a logo here.
 */
export const PROVIDER_LOGOS: Record<SignInProvider, () => React.ReactNode> = {
  google: GoogleLogo,
  apple: AppleLogo,
}
