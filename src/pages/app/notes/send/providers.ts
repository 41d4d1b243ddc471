import type { ConnectionProvider } from '@ravvel/contract/notes'

/** Their names are the same in every language. */
export const PROVIDERS: Record<ConnectionProvider, string> = {
  slack: 'Slack',
  notion: 'Notion',
  hubspot: 'HubSpot',
}
