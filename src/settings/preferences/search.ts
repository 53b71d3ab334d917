/*
 * Searches the preferences by joining the texts of each row with the titles of its section and
 * page, so that a row is also found by the place where it stands.
 */
import type { PreferencePage, PreferenceRow, PreferenceSection } from './rows';

export interface PreferenceMatch {
  readonly page: PreferencePage;
  readonly section: PreferenceSection;
  readonly item: PreferenceRow;
}

/** Returns the rows that contain every word of the query, in any order. */
export function searchPreferences(pages: readonly PreferencePage[], query: string): PreferenceMatch[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  // `every` is true for an empty list, so a blank query would otherwise return all rows.
  if (words.length === 0) return [];
  const matches: PreferenceMatch[] = [];
  for (const page of pages) {
    for (const section of page.sections) {
      for (const item of section.items) {
        const text = searchText(page, section, item);
        // Parts of words count too: `play` finds `Playback`.
        if (words.every((word) => text.includes(word))) matches.push({ page, section, item });
      }
    }
  }
  return matches;
}

function searchText(page: PreferencePage, { title }: PreferenceSection, item: PreferenceRow): string {
  // Only choice rows have options.
  const options = 'options' in item ? item.options.map(([, label]) => label) : [];
  return [item.label, item.help, item.keywords, ...options, title, page.label]
    .filter(Boolean)
    .join(' ')
    .toLowerCase();
}
