/** The page that explains which usage data is collected; whoever publishes the application names it here. */
export const USAGE_DATA_ADDRESS: string | null = null;
