import { checkSampleRate, commonSampleRates, sampleRateLimits } from '../../audio/sample-rates';
import { buildElement } from '../../core/ui/element';
import { buildNumberField } from '../../core/ui/number-field';

/** Builds a number field for a sample rate and the list of common rates that it suggests. Add both to the page. */
export function buildRateField(rate: number): [field: HTMLInputElement, suggestions: HTMLDataListElement] {
  const id = 'common-sample-rates';
  const field = buildNumberField({
    ...sampleRateLimits,
    step: 1,
    value: rate,
    list: id,
    'data-hint': checkSampleRate(Number.NaN),
  });
  const options = commonSampleRates.map((value) => buildElement('option', { value }));
  return [field, buildElement('datalist', { id }, options)];
}
