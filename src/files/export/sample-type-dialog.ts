import { type Dither, ditherChoices } from '../../audio/quantizer';
import { commonSampleRates } from '../../audio/sample-rates';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { buildFields, buildSelect, cancelAndOk } from '../../core/ui/form';
import { getExportFormat } from './export-formats';
import { type ExportOptions, needsDither, type SampleType } from './export-options';
import { bitDepthLabel, channelCountLabel, sampleTypeSummary } from './sample-type-text';

/** Asks for the sample rate, channels and bit depth of an export. Null: cancelled. */
export async function askExportSampleType(
  options: ExportOptions,
  source: Required<SampleType>,
): Promise<ExportOptions | null> {
  const { rates, bitDepths, maxChannels } = getExportFormat(options.format)!;
  const allRates = rates ?? [...new Set([...commonSampleRates, source.sampleRate])].sort((a, b) => a - b);
  const counts = source.channels > 2 && source.channels <= maxChannels ? [1, 2, source.channels] : [1, 2];
  const rate = buildSelect(
    allRates.map((hz) => [hz, `${hz} Hz`]),
    options.sampleRate,
  );
  const channels = buildSelect(
    counts.map((count) => [count, channelCountLabel(count)]),
    options.channels,
  );
  const bitDepth = buildSelect(
    (bitDepths ?? []).map((bits) => [bits, bitDepthLabel(bits)]),
    options.bitDepth,
  );
  const dither = buildSelect(
    ditherChoices.map(({ id, label }) => [id, label]),
    options.dither,
  );
  const chosen = (): ExportOptions => ({
    ...options,
    sampleRate: Number(rate.value),
    channels: Number(channels.value),
    ...(bitDepths && { bitDepth: Number(bitDepth.value) }),
    dither: dither.value as Dither,
  });
  const ditherRow = buildFields(['Dither:', dither]);
  const update = () => {
    ditherRow.hidden = !needsDither(chosen());
  };
  update();
  const confirmed = await showDialog({
    title: 'Change Sample Type',
    className: 'sample-type-page',
    body: buildElement(
      'div.form.export',
      { oninput: update },
      buildElement(
        'p.note',
        `Source: ${sampleTypeSummary(source)}. Conversion is applied to the exported file only.`,
      ),
      buildFields(['Sample Rate:', rate], ['Channels:', channels]),
      bitDepths && buildFields(['Bit Depth:', bitDepth]),
      ditherRow,
    ),
    buttons: cancelAndOk,
  });
  return confirmed ? chosen() : null;
}
