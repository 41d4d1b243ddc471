/** Stands until the kit has it. */
export const PrivacySettingsPane = (_: { state: 'ask' | 'confirm' | 'ok'; pane: string }) => null
